// Shows what the engine's windows hold, and tells it what the developer does.
'use strict';

const $ = id => document.getElementById(id);
const canvas = $('page'), pen = canvas.getContext('2d');
const post = (path, body) => fetch(path, {method: 'POST', body}).then(answer => answer.ok).catch(() => false);

let state = null;             // as the tool tells it
const windows = new Map();    // number: {title, isText, closed, version, loaded, content}: the version that was loaded last
const images = new Map();     // name: Image
const views = new Map();      // title: {x, y, scale}: its upper left corner, and screen pixels for one of the page
let chosen = null;            // number of the window that is seen
let expects = false;          // the developer has asked for something that comes in a window of its own
let notes = 0, box = null, pointer = null;

// --- Controls ---

const SHOWN = {
  zones: 'Zones', regions: 'Regions', lines: 'Lines', words: 'Words', letters: 'Letters', readings: 'Readings', cuts: 'Cuts',
  clump_boxes: 'Pieces of ink', outlines: 'Outlines', text_letters: 'Who decided', rules: 'Rules', column_cuts: 'Column cuts',
  boxes: 'Frames and pictures', outline_lists: 'Columns and colours', cell_map: 'Cell map', profiles: 'Ink profiles',
  statistics: 'Order of reading', word_window: 'Explained word'
};
const PATTERNS = {
  patterns_are_edited: 'Edit what is shown', pattern_click_copies: 'A click copies', pattern_click_deletes: 'A click deletes',
  makes_patches: 'Shapes to compare with'
};
const LETTERS = {
  letter_boxes: 'Boxes', word_boxes: 'Words', letter_codes: 'Codes', other_codes: 'Other readings', letter_baselines: 'Baselines'
};

// What the engine calls its stages, in words that say what has been done by then. Others keep their names.
const STAGES = {
  'Loaded': 'The page is loaded', 'UserZones & color regions': 'Zones of the user and coloured areas are in place',
  'Extract edges': 'Ink has outlines', 'Find Clumps': 'Outlines are letters, or pieces of them',
  'Search N\'Hood': 'Letters have found their lines', 'Compute Maps': 'Cells of text, pictures and rules are marked',
  'Extrapolate Seps': 'Rules are drawn on', 'Clean Maps': 'Each cell is one thing', 'Spread Text': 'Gaps between words are text',
  'Columns...': 'Gaps between columns are none', 'Find Text': 'Areas of text are found', 'Find NonText': 'Pictures are found',
  'Decomp': 'Text, pictures and rules are told apart', 'Blocking': 'Text has blocks and lines',
  'Combined outlines': 'Outlines are put together', 'Zones': 'Zones are found', 'Before orvel': 'Before reading',
  'Orvel Core': 'Reading begins', 'CSEL': 'Letters are read by their shapes', 'PCC': 'Letters are read by the network',
  'Fix Quotes': 'Quotes are whole', 'Fix Bullets': 'Signs of lists are known', 'PreChop': 'Wide letters are cut',
  'Vote spacing': 'Gaps are spaces, or none', 'Fonts': 'Words have fonts', 'Set underlined': 'Underlined words are marked',
  'Postblk': 'Words are made', 'Precore': 'Words are ready to be looked up', 'Iterations': 'Words are looked up in dictionaries',
  'Fix QuotesC': 'Quotes are put right', 'Assign3': 'Letters are read once more', 'SetupFonts': 'Spaces are mended by the fonts',
  'Paws': 'Last repairs begin', 'Orvel Core Complete': 'The text is read',
  'Zones, frames, rule-lines': 'Frames and rules are in place', 'Final': 'The page is finished'
};
function inWords(title) {
  const [, name, time] = /^(.*?)( \(\d+ms\))?$/s.exec(title);
  return (STAGES[name] ?? name) + (time ?? '');
}

function makeChips(place, names) {
  for (const [name, label] of Object.entries(names)) {
    const button = document.createElement('button');
    button.textContent = label;
    button.dataset.control = name;
    button.onclick = () => post('controls', `${name}=${controls()[name] ? 0 : 1}`);
    place.append(button);
  }
}

function controls() {
  return Object.fromEntries((state ? state.controls : '').split(',').map(item => {
    const [name, value] = item.split('=');
    return [name, +value];
  }));
}

function showControls() {
  const now = controls();
  for (const element of document.querySelectorAll('[data-control]')) {
    const value = now[element.dataset.control] || 0;
    if (element.tagName === 'BUTTON') element.setAttribute('aria-pressed', value !== 0);
    else if (element !== document.activeElement) element.value = value;
  }
}

// --- State ---

function follow() {
  const events = new EventSource('events');
  events.onmessage = event => take(JSON.parse(event.data));
  events.onerror = () => {
    events.close();
    $('state').textContent = 'Ended';
    $('state').className = '';
    for (const id of ['continue', 'skip', 'quit']) $(id).disabled = true;
  };
}

function take(news) {
  const isNewStage = !state || state.stage !== news.stage;
  state = news;
  $('state').textContent = news.waits ? 'Waiting for you' : 'At work';
  $('state').className = news.waits ? 'waits' : '';
  $('title').textContent = inWords(news.title) || 'Waiting for the engine';
  $('title').title = [news.title, ...news.menu.split('\n').filter(line => line && line !== '-')].join(', then ');
  document.title = (news.waits ? '● ' : '') + (inWords(news.title) || 'Zenk');
  for (const id of ['continue', 'skip']) $(id).disabled = !news.waits;
  $('level').value = news.level;
  if (isNewStage) hideNote();
  if (news.notes > notes) news.note ? showNote(news.note) : hideNote();
  notes = news.notes;
  showControls();
  showCounters();
  takeWindows();
}

function showCounters() {
  const list = $('counters');
  const wanted = JSON.stringify(state.counters);
  if (list.dataset.shown === wanted) return;
  list.dataset.shown = wanted;
  const counted = state.counters.map(([name, value], index) => ({name, value, index}));
  list.replaceChildren(...counted.filter(c => c.value && !c.name.endsWith('_time')).map(({name, value, index}) => {
    const row = document.createElement('li'), label = document.createElement('label');
    const on = document.createElement('input'), number = document.createElement('b');
    on.type = 'checkbox';
    on.checked = true;
    on.onchange = () => post('controls', `counter=${index},counter_on=${+on.checked},command=9`);
    number.textContent = Math.abs(value);
    label.append(on, name, number);
    row.append(label);
    return row;
  }));
}

// Whether a window of the engine waits for the developer.
const isAsked = () => [state?.note, state?.title].some(text => /^Click or press/.test(text));

let noteTimer = 0;
function showNote(text) {
  $('note').textContent = text;
  $('note').hidden = false;
  clearTimeout(noteTimer);
  noteTimer = setTimeout(hideNote, 15000);
}
function hideNote() { $('note').hidden = true; }

// --- Windows ---

// Only what is open, or looked at, is loaded: stages leave many pictures behind.
function takeWindows() {
  const there = new Set(state.windows.map(([number]) => number));
  for (const number of windows.keys()) if (!there.has(number)) windows.delete(number);
  for (const [number, version, closed, isText, title] of state.windows) {
    const known = windows.get(number);
    const entry = known ?? {content: null, loaded: 0};
    Object.assign(entry, {version, closed, isText, title});
    windows.set(number, entry);
    if (!known && expects) {
      expects = false;
      choose(number);
    } else if (!closed || number === chosen) {
      load(number);
    }
  }
  if (!windows.has(chosen)) choose([...windows.keys()].find(n => !windows.get(n).closed) ?? null);
  showTabs();
}

async function load(number) {
  const entry = windows.get(number);
  if (!entry || entry.loaded === entry.version) return;
  const version = entry.loaded = entry.version;
  const answer = await fetch('window/' + number).catch(() => null);
  if (!answer || !answer.ok || entry.version !== version) return;  // a newer one is on its way
  const content = await answer.json();
  if (number === chosen) await loadImages(content);
  if (entry.version === version) show(entry, content);
}

// Those of one window at a time are kept: pages take much room.
async function loadImages(content) {
  const wanted = new Set((content.shapes || []).filter(shape => shape[0] === 'image').map(shape => shape[1]));
  for (const name of images.keys()) if (!wanted.has(name)) images.delete(name);
  for (const name of wanted) {
    if (images.has(name)) continue;
    const image = new Image();
    image.src = 'image/' + name;
    images.set(name, image);
  }
  await Promise.all([...images.values()].map(image => image.decode().catch(() => {})));
}

// The engine moves the view when it has something to show: a misread word, for one.
function show(entry, content) {
  const before = entry.content;
  entry.content = content;
  const moved = content.area && (!before || String(before.area) !== String(content.area));
  if (moved) views.delete(content.title);
  if (windows.get(chosen) === entry) entry.isText ? showText() : draw();
}

// What is open has a tab.
function showTabs() {
  const known = [...windows];
  const left = known.filter(([, w]) => w.closed);
  const name = w => w.title + (w.isText && known.some(([, o]) => !o.isText && o.title === w.title) ? ' in words' : '');
  const tabs = known.filter(([, w]) => !w.closed).map(([number, w]) => {
    const tab = document.createElement('button');
    tab.textContent = name(w);
    tab.setAttribute('aria-selected', number === chosen);
    tab.onclick = () => choose(number);
    return tab;
  });
  const list = document.createElement('select');
  list.setAttribute('aria-label', 'Pictures of the stages');
  list.append(new Option(`Pictures of the stages (${left.length})`, ''));
  for (const [number, w] of left) list.append(new Option(name(w), number, false, number === chosen));
  list.onchange = () => list.value && choose(+list.value);
  const wanted = tabs.map(tab => tab.textContent + tab.ariaSelected).join() + left.length + chosen;
  if ($('windows').dataset.shown === wanted) return;  // the list may be open
  $('windows').dataset.shown = wanted;
  $('windows').replaceChildren(...tabs, ...(left.length ? [list] : []));
}

function choose(number) {
  chosen = number;
  const entry = windows.get(number);
  canvas.hidden = !!entry?.isText;
  $('text').hidden = !entry?.isText;
  if (entry) load(number);
  if (entry?.content) loadImages(entry.content).then(draw);
  showTabs();
  entry?.isText ? showText() : draw();
}

// --- Text ---

const PALETTE = ['#fff', '#000', '#5a5a5a', '#e1191e', '#f58200', '#b89a00', '#00962d', '#194be1', '#dc28c8', '#828282',
  '#8c5528', '#5a96ff', '#fa8296', '#820000', '#005a00', '#000082', '#828200', '#00afc8', '#007878', '#8232be', '#c8c8c8'];

// A form feed, letters with their values, and a text in braces, which may hold more of it: "\fC3L[next]{next page}".
function marked(text) {
  const top = document.createDocumentFragment();
  const open = [top];
  const pattern = /\f(?:((?:[A-Z]\d*(?:\[[^\]]*\])?)*)\{|\})|\}|[^\f}]+|\f/g;
  for (const [all, codes] of text.matchAll(pattern)) {
    if (codes !== undefined) {
      const span = styled(codes);
      open.at(-1).append(span);
      open.push(span);
    } else if ((all === '}' || all === '\f}') && open.length > 1) {
      open.pop();
    } else {
      open.at(-1).append(all);
    }
  }
  return top;
}

function styled(codes) {
  const values = {};
  for (const [, code, number, name] of codes.matchAll(/([A-Z])(\d*)(?:\[([^\]]*)\])?/g)) values[code] = name ?? number;
  const span = document.createElement('L' in values ? 'a' : 'span');
  if (values.C > 1) span.style.color = `color-mix(in srgb, ${PALETTE[values.C % PALETTE.length]} 75%, var(--ink))`;
  if (values.S) span.style.fontSize = values.S + 'px';
  if (values.F) span.style.fontFamily = `"${values.F}", serif`;
  if ('B' in values) span.style.fontWeight = 'bold';
  if ('U' in values) span.style.textDecoration = 'underline';
  if ('L' in values) span.onclick = event => followLink(values.L || span.textContent, span.textContent, held(event));
  return span;
}

// Some ask for a value. Those that change one go up, with Ctrl down, and with Alt farther.
function followLink(link, text, modifiers) {
  const value = link.endsWith('=') ? prompt(text + ' =')
    : link === 'set to:' ? prompt('A character and a comma, or its codes as in "61,20,80"') : '';
  expects = /^(OK|keep)/.test(link);  // the collection
  if (value !== null) act(LINK, 0, 0, 0, 0, 0, modifiers, link + value);
}

function showText() {
  const content = windows.get(chosen)?.content;
  if (!content) return;
  const wanted = $('filter').value.toLowerCase();
  const lines = content.text.split('\n').filter(line => line.toLowerCase().includes(wanted));
  $('lines').style.fontFamily = content.font ? `"${content.font}", monospace` : 'ui-monospace, monospace';
  $('lines').replaceChildren(marked(lines.join('\n')));
}

// --- Pictures ---

// A single word is shown with the lines around it.
function fitted(area) {
  const image = windows.get(chosen)?.content.shapes.find(shape => shape[0] === 'image');
  const most = image && images.get(image[1])?.naturalWidth > 3 * (area[2] - area[0]) ? 2.5 : 8;
  const margin = 12, width = canvas.clientWidth - 2 * margin, height = canvas.clientHeight - 2 * margin;
  const [x0, y0, x1, y1] = area;
  const scale = Math.min(width / Math.max(x1 - x0, 1), height / Math.max(y1 - y0, 1), most);
  return {x: (x0 + x1) / 2 - canvas.clientWidth / 2 / scale, y: (y0 + y1) / 2 - canvas.clientHeight / 2 / scale, scale};
}

function view() {
  const content = windows.get(chosen)?.content;
  if (!content || !content.area) return null;
  if (!views.has(content.title)) views.set(content.title, fitted(content.area));
  return views.get(content.title);
}

let isDrawing = false;
function draw() {
  if (isDrawing) return;
  isDrawing = true;
  requestAnimationFrame(() => {
    isDrawing = false;
    drawNow();
  });
}

function drawNow() {
  const ratio = devicePixelRatio || 1;
  const width = Math.round(canvas.clientWidth * ratio), height = Math.round(canvas.clientHeight * ratio);
  if (canvas.width !== width || canvas.height !== height) canvas.width = width, canvas.height = height;
  pen.setTransform(1, 0, 0, 1, 0, 0);
  pen.clearRect(0, 0, width, height);
  const at = view();
  if (!at) return;
  const {shapes, area} = windows.get(chosen).content;
  const unit = 1 / at.scale;
  const place = () => pen.setTransform(ratio * at.scale, 0, 0, ratio * at.scale, -at.x * at.scale * ratio, -at.y * at.scale * ratio);
  place();
  pen.fillStyle = '#fff';
  pen.fillRect(area[0], area[1], area[2] - area[0], area[3] - area[1]);
  const isSeen = points => {
    let left = Infinity, top = Infinity, right = -Infinity, bottom = -Infinity;
    for (let i = 0; i < points.length; i += 2) {
      left = Math.min(left, points[i]), right = Math.max(right, points[i]);
      top = Math.min(top, points[i + 1]), bottom = Math.max(bottom, points[i + 1]);
    }
    return right >= at.x && bottom >= at.y && left <= at.x + canvas.clientWidth * unit && top <= at.y + canvas.clientHeight * unit;
  };
  const hasLines = shapes.some(shape => shape[0] !== 'image');
  for (const [kind, colour, points, opacity, more, text, style = '', family] of shapes) {
    if (kind === 'image') {
      const image = images.get(colour);
      if (!image || !image.naturalWidth) continue;
      pen.globalAlpha = 1;
      pen.fillStyle = '#fff';
      pen.fillRect(points[0], points[1], image.naturalWidth * more, image.naturalHeight * more);
      pen.globalAlpha = opacity * (hasLines ? $('ink').value / 100 : 1);
      pen.imageSmoothingEnabled = at.scale * more < 3;
      pen.imageSmoothingQuality = 'high';
      pen.drawImage(image, points[0], points[1], image.naturalWidth * more, image.naturalHeight * more);
      continue;
    }
    pen.globalAlpha = opacity;
    if (kind === 'text') {
      const isLabel = text.length > 3;  // else it says what a letter is, and is as large as that
      const size = Math.min(Math.max(more, isLabel && more >= 20 ? 12 * unit : 0), (isLabel ? 20 : 28) * unit);
      if (size * at.scale < 6 || !isSeen([points[0], points[1], points[0] + size * text.length, points[1] + size])) continue;
      const slope = style.includes('italic') ? 'italic ' : '', weight = style.includes('bold') ? 'bold ' : '';
      pen.font = `${slope}${weight}${size}px ${family ? `"${family}", ` : ''}"Arial Unicode MS", system-ui, sans-serif`;
      pen.lineWidth = 3 * unit;
      pen.strokeStyle = '#fffd';
      pen.fillStyle = colour;
      pen.strokeText(text, points[0], points[1]);
      pen.fillText(text, points[0], points[1]);
      if (style.includes('underlined')) pen.fillRect(points[0], points[1] + size / 10, pen.measureText(text).width, size / 15);
      continue;
    }
    if (!isSeen(points)) continue;
    pen.beginPath();
    if (kind === 'rectangle') {
      pen.rect(points[0], points[1], points[4] - points[0], points[5] - points[1]);
      if (more) pen.fillStyle = more, pen.fill();
    } else {
      pen.moveTo(points[0], points[1]);
      for (let i = 2; i < points.length; i += 2) pen.lineTo(points[i], points[i + 1]);
      if (kind === 'polygon') pen.closePath();
      pen.setLineDash(more ? [6 * unit, 4 * unit] : []);
    }
    pen.strokeStyle = colour;
    pen.lineWidth = 1.4 * unit;
    pen.stroke();
    pen.setLineDash([]);
  }
  pen.globalAlpha = 1;
  if (box) {
    pen.fillStyle = '#1d5fd133', pen.strokeStyle = '#1d5fd1', pen.lineWidth = 1.5 * unit;
    pen.fillRect(box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0);
    pen.strokeRect(box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0);
  }
}

function zoom(factor, x = canvas.clientWidth / 2, y = canvas.clientHeight / 2) {
  const at = view();
  if (!at) return;
  const scale = Math.min(Math.max(at.scale * factor, 0.02), 40);
  at.x += x / at.scale - x / scale;
  at.y += y / at.scale - y / scale;
  at.scale = scale;
  draw();
}

function showWhole() {
  const content = windows.get(chosen)?.content;
  if (!content || !content.area) return;
  const image = (content.shapes || []).find(s => s[0] === 'image');
  const picture = image && images.get(image[1]);
  views.set(content.title, fitted(picture ? [0, 0, picture.naturalWidth, picture.naturalHeight] : content.area));
  draw();
}

// --- What the developer does in a window ---

const CLICK = 1, SELECTION = 2, KEY = 4, LINK = 16;
const held = event => (event.ctrlKey || event.metaKey ? 2 : 0) | (event.altKey ? 4 : 0) | (event.shiftKey ? 8 : 0);

function act(type, x0, y0, x1, y1, key, modifiers, link = '') {
  if (windows.get(chosen)?.closed) return;
  post('act', [chosen, type, x0, y0, x1, y1, key, modifiers, link].join(' '));
}

function placeOf(event) {
  const at = view(), frame = canvas.getBoundingClientRect();
  return at && {x: at.x + (event.clientX - frame.left) / at.scale, y: at.y + (event.clientY - frame.top) / at.scale};
}

canvas.onpointerdown = event => {
  const place = placeOf(event);
  if (!place || event.button !== 0) return;
  canvas.setPointerCapture(event.pointerId);
  pointer = {place, x: event.clientX, y: event.clientY, moved: false, selects: event.shiftKey || event.altKey};
};
canvas.onpointermove = event => {
  const place = placeOf(event);
  if (!place) return;
  $('place').textContent = `${Math.round(place.x)}, ${Math.round(place.y)}`;
  if (!pointer) return;
  pointer.moved ||= Math.hypot(event.clientX - pointer.x, event.clientY - pointer.y) > 4;
  if (!pointer.moved) return;
  if (pointer.selects) {
    box = {x0: pointer.place.x, y0: pointer.place.y, x1: place.x, y1: place.y};
  } else {
    const at = view();
    at.x += pointer.place.x - place.x;
    at.y += pointer.place.y - place.y;
  }
  draw();
};
canvas.onpointerup = async event => {
  const place = placeOf(event), down = pointer;
  pointer = box = null;
  draw();
  if (!down || !place || (down.moved && !down.selects)) return;
  const from = down.moved ? down.place : place;
  const [x0, x1] = [from.x, place.x].sort((a, b) => a - b), [y0, y1] = [from.y, place.y].sort((a, b) => a - b);
  if ($('click').value === '' && !controls().word_window) await post('controls', 'word_window=1');
  expects = isAsked() || /report|patterns/.test($('click').value);
  act(down.moved ? SELECTION : CLICK, x0.toFixed(1), y0.toFixed(1), x1.toFixed(1), y1.toFixed(1), 0, held(event));
};
canvas.addEventListener('wheel', event => {
  event.preventDefault();
  const frame = canvas.getBoundingClientRect();
  zoom(Math.exp(-event.deltaY * (event.deltaMode ? 0.05 : 0.0015)), event.clientX - frame.left, event.clientY - frame.top);
}, {passive: false});

const KEYS = {ArrowLeft: 60453, ArrowUp: 60454, ArrowRight: 60455, ArrowDown: 60456, Escape: 27, PageUp: 60457,
  PageDown: 60458, End: 60451, Home: 60452, Insert: 60461, Delete: 60462, F1: 60532, F2: 60533, F3: 60534, F4: 60535};

// --- Buttons and keys ---

const answer = how => post('answer', `${how} ${state ? state.stage : 0}`);
for (const how of ['continue', 'skip', 'quit']) $(how).onclick = () => answer(how);
$('level').onchange = () => post('level', $('level').value);
for (const button of document.querySelectorAll('[data-command]'))
  button.onclick = () => {
    expects = button.dataset.command === '0';
    post('controls', 'command=' + button.dataset.command);
  };
for (const field of document.querySelectorAll('select[data-control], input[data-control]'))
  field.onchange = () => post('controls', `${field.dataset.control}=${+field.value}`);
$('thresholds').onclick = () => {
  expects = true;
  post('controls', 'wants_thresholds=1');
};
$('click').onchange = () => {
  const wanted = $('click').value;
  post('controls', `picks_nodes=0,picks_patterns=0,report=0${wanted ? ',' + wanted : ',word_window=1'}`);
};

let hasSeenError = false;
function showError(step) {
  const next = hasSeenError ? state.error + step : 0;
  hasSeenError = true;
  const page = [...windows].find(([, w]) => !w.closed && !w.isText);
  if (page) choose(page[0]);
  post('controls', `truth_class=${$('truth-class').value},truth_error=${Math.max(next, 0)},word_window=1,command=8`);
}
$('next-error').onclick = () => showError(1);
$('last-error').onclick = () => showError(-1);
$('truth-class').onchange = () => {
  hasSeenError = false;
  post('controls', `truth_class=${$('truth-class').value}`);
};

$('filter').oninput = showText;
$('ink').oninput = draw;
$('smaller').onclick = () => zoom(1 / 1.4);
$('larger').onclick = () => zoom(1.4);
$('whole').onclick = showWhole;
$('note').onclick = hideNote;
addEventListener('resize', draw);

// While the engine waits for a key in a window, that window gets them all.
addEventListener('keydown', event => {
  if (event.target.closest('input, select, textarea')) return;
  const asksForKeys = isAsked();
  const onPage = event.target === canvas;
  const plain = !event.ctrlKey && !event.metaKey && !event.altKey;
  if (!asksForKeys && plain) {
    const known = {n: () => showError(1), p: () => showError(-1), '0': showWhole, '+': () => zoom(1.4), '-': () => zoom(1 / 1.4)};
    if (event.key === 'Enter' && event.target.tagName !== 'BUTTON') return void answer('continue');
    if (known[event.key]) return known[event.key]();
  }
  if (!onPage && !asksForKeys) return;
  const code = KEYS[event.key] ?? (event.key.length === 1 && plain ? event.key.charCodeAt(0) : 0);
  if (!code) return;
  event.preventDefault();
  expects = event.key === 'i';
  act(KEY, 0, 0, 0, 0, code, held(event));
});

makeChips($('shown'), SHOWN);
makeChips($('letters'), LETTERS);
makeChips($('patterns'), PATTERNS);
follow();
