// The page in the bubble's window. It draws the view that it is given, and tells of all that the person does there.
import type { FloatAction } from '../model/float-action.ts';
import type { FloatView } from '../model/float-bar.ts';
import { PageTake } from './page-take.ts';
import { pullWindow } from './pull-window.ts';

const doneMs = 1200;

const element = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;
const text = element<HTMLTextAreaElement>('text');
const note = element('note');
const mic = element('mic');
const close = element('close');
const dot = element('dot');

let view: FloatView = { look: 'dot', shots: [], text: '' };
let recording: PageTake | undefined;
/** Opening a microphone takes a moment, in which the person may think better of it. */
let opening = false;
/** The newest take whose words are still to come. */
let heard: { take: number; done: Promise<void> } | undefined;
let sending = false;
let doneTimer: ReturnType<typeof setTimeout> | undefined;

async function post(action: FloatAction): Promise<void> {
  const answer = await fetch('/act', { method: 'POST', body: JSON.stringify(action) }).catch(() => undefined);
  if (answer?.ok) render(await answer.json());
}

function render(next: FloatView): void {
  const opened = next.look === 'panel' && view.look !== 'panel';
  view = next;
  document.body.dataset.look = view.look;
  const title = view.call?.title ?? '';
  element('tab').classList.toggle('live', title !== '');
  element('title').textContent = title;
  element('call-area').title = title && `Call with ${title} · tap: open in the app · drag: move`;
  if (view.done) showDone();
  if (document.activeElement !== text || !text.value) text.value = view.text;
  note.textContent = view.note ?? '';
  element('shots').replaceChildren(...view.shots.map(thumbnail));
  if (opened) text.focus();
}

function showDone(): void {
  clearTimeout(doneTimer);
  dot.classList.add('done');
  doneTimer = setTimeout(() => dot.classList.remove('done'), doneMs);
}

function thumbnail(source: string, index: number): HTMLElement {
  const button = document.createElement('button');
  button.title = 'Remove this screenshot';
  const picture = new Image();
  picture.src = source;
  picture.alt = `Screenshot ${index + 1}`;
  button.append(picture);
  button.onclick = () => post({ act: 'drop', index });
  return button;
}

function showTake(): void {
  const runs = recording !== undefined || heard !== undefined;
  mic.classList.toggle('on', recording !== undefined);
  close.title = runs ? 'Cancel dictation' : 'Close';
  close.ariaLabel = close.title;
}

async function startTake(): Promise<void> {
  if (opening) return;
  opening = true;
  const take = await PageTake.open().catch(() => undefined);
  const isWanted = opening;
  opening = false;
  if (!isWanted) return take?.drop();
  if (take) recording = take;
  else note.textContent = 'No microphone.';
  showTake();
}

function endTake(): Promise<void> {
  const take = recording;
  if (!take) return heard?.done ?? Promise.resolve();
  recording = undefined;
  note.textContent = 'Listening back…';
  const done = hear(take);
  heard = { take: take.number, done };
  showTake();
  return done;
}

async function hear(take: PageTake): Promise<void> {
  const isWanted = () => heard?.take === take.number;
  try {
    await take.finish();
    // What was typed stays.
    if (isWanted()) await post({ act: 'text', text: text.value });
    if (isWanted()) await post({ act: 'hear', take: take.number });
    if (isWanted()) text.value = view.text;
  } catch {
    note.textContent = 'The recording was lost. Say it again.';
  } finally {
    if (isWanted()) heard = undefined;
    showTake();
  }
}

/** False when nothing was recorded or about to be heard. */
function cancelTake(): boolean {
  const wasOpening = opening;
  opening = false;
  const take = recording;
  const isHeard = heard !== undefined;
  recording = heard = undefined;
  take?.drop();
  if (isHeard) void post({ act: 'unhear' });
  if (take || isHeard) note.textContent = '';
  showTake();
  return wasOpening || take !== undefined || isHeard;
}

async function send(call: boolean): Promise<void> {
  if (sending) return;
  sending = true;
  await endTake();
  note.textContent = call ? 'Calling…' : 'Sending…';
  await post({ act: 'send', text: text.value, ...(call && { call }) });
  // What was sent is gone from the view; the field may still hold it.
  if (view.done) text.value = view.text;
  sending = false;
}

let held: Promise<[PageTake | undefined, unknown]> | undefined;

function beginHold(): void {
  dot.classList.add('recording');
  held = Promise.all([PageTake.open().catch(() => undefined), post({ act: 'hold' })]);
}

async function endHold(): Promise<void> {
  const [take] = (await held) ?? [];
  held = undefined;
  dot.classList.remove('recording');
  if (!take) return post({ act: 'open' });
  dot.classList.add('sending');
  await take.finish().then(
    () => post({ act: 'quick', take: take.number }),
    () => post({ act: 'open' }),
  );
  dot.classList.remove('sending');
}

function click(id: string, run: () => unknown): void {
  element(id).addEventListener('click', () => void run());
}

pullWindow(dot, { post, tap: () => void post({ act: 'open' }), hold: { begin: beginHold, end: () => void endHold() } });
pullWindow(element('call-area'), { post, tap: () => void post({ act: 'app' }) });
pullWindow(element('grip'), {
  post,
  tap() {
    cancelTake();
    void post({ act: 'close' });
  },
});
click('tab', () => post({ act: 'unfold' }));
click('app', () => post({ act: 'app' }));
click('end', () => post({ act: 'hangup' }));
click('shot', () => post({ act: 'shot' }));
click('mic', () => (recording ? endTake() : startTake()));
click('fold', () => post({ act: 'fold' }));
click('close', () => cancelTake() || post({ act: 'close' }));
click('call', () => send(true));
click('send', () => send(false));

// The keyboard presses what the pointer pulls.
for (const [id, act] of [
  ['dot', 'open'],
  ['call-area', 'app'],
  ['grip', 'close'],
] as const) {
  element(id).addEventListener('keydown', ({ key }) => {
    if (key === 'Enter' || key === ' ') void post({ act });
  });
}
text.addEventListener('change', () => void post({ act: 'text', text: text.value }));
text.addEventListener('keydown', (event) => {
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
  event.preventDefault();
  void send(false);
});
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape' && !cancelTake()) void post({ act: 'close' });
});
// The window comes back after each picture of the screen.
addEventListener('focus', () => {
  if (view.look === 'panel') text.focus();
});
addEventListener('contextmenu', (event) => {
  event.preventDefault();
  if (event.target !== text) void post({ act: 'menu' });
});
Object.assign(globalThis, { render });
void post({ act: 'view' });
