// The page in the bubble's window. It draws the view that it is given, and tells of all that the person does there.

import { keepComposedKeys } from '../../../common/in-page/composed-keys.ts';
import type { BubbleView } from '../model/bubble.ts';
import type { BubbleAction } from '../model/bubble-action.ts';
import { Dictation, noMicrophone } from './dictation.ts';
import { PageTake } from './page-take.ts';

const pullPixels = 5;
const holdMs = 350;
const checkMs = 16;
const doneMs = 1200;

const element = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;
const text = element<HTMLTextAreaElement>('text');
const note = element('note');
const mic = element('mic');
const close = element('close');
const dot = element('dot');
const [dotHelp, dotLabel] = [dot.title, dot.ariaLabel ?? ''];

let view: BubbleView = { look: 'dot', shots: [], text: '', added: 0 };
/** What was typed and is still on its way. */
let typing = 0;
let sending: 'Sending…' | 'Calling…' | undefined;
let doneTimer: ReturnType<typeof setTimeout> | undefined;

async function tell(action: BubbleAction): Promise<BubbleView | undefined> {
  const answer = await fetch('/act', { method: 'POST', body: JSON.stringify(action) }).catch(() => undefined);
  return answer?.ok ? answer.json() : undefined;
}

async function post(action: BubbleAction): Promise<void> {
  const next = await tell(action);
  if (next) render(next);
}

function say(note: string): void {
  view = { ...view, note };
  showWork();
}

const dictation = new Dictation({
  hear: (take) => post({ act: 'hear', take }),
  unhear: () => void post({ act: 'unhear' }),
  say,
  changed: showWork,
});

function render(next: BubbleView): void {
  const opened = next.look === 'panel' && view.look !== 'panel';
  if (next.shots.join() !== view.shots.join()) element('shots').replaceChildren(...next.shots.map(thumbnail));
  view = next;
  document.body.dataset.look = view.look;
  document.documentElement.style.colorScheme = view.shade ?? '';
  const { company = '' } = view;
  const forCompany = (text: string) => (company ? text.replace('To-do', `To-do for ${company}`) : text);
  element('company').textContent = company && `For ${company}`;
  if (company) dot.dataset.company = company;
  else delete dot.dataset.company;
  dot.title = forCompany(view.hasKeys ? `${dotHelp} (Ctrl+Alt+N)` : dotHelp);
  dot.ariaLabel = forCompany(dotLabel);
  const title = view.call?.title ?? '';
  element('tab').classList.toggle('live', title !== '');
  element('title').textContent = title;
  const words = view.due ? title : `Call with ${title}`;
  element('call-area').title = title && `${words} · tap: open in the app · drag: move`;
  element('call-area').ariaLabel = view.due ? `Open in the app: ${title}` : 'Open the call in the app';
  element('pill').classList.toggle('due', view.due === true);
  element('end').title = element('end').ariaLabel = view.due ? 'Dismiss' : 'End the call';
  if (view.done) showDone();
  if (typing === 0 && text.value !== view.text) text.value = view.text;
  // Nobody would see that the microphone is open.
  if (view.look !== 'panel') void dictation.end();
  showWork();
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

function showWork(): void {
  const { isRecording, isHeard } = dictation;
  mic.classList.toggle('on', isRecording);
  mic.ariaPressed = `${isRecording}`;
  close.title = isRecording || isHeard ? 'Cancel dictation' : 'Close';
  close.ariaLabel = close.title;
  note.textContent = sending ?? (isHeard ? 'Listening back…' : (view.note ?? ''));
}

let isSending = false;

async function send(call: boolean): Promise<void> {
  if (isSending) return;
  isSending = true;
  // The last words go with it.
  if (await dictation.end()) {
    sending = call ? 'Calling…' : 'Sending…';
    text.readOnly = true;
    showWork();
    await post({ act: 'send', text: text.value, added: view.added, ...(call && { call }) });
    text.readOnly = false;
    sending = undefined;
    showWork();
  }
  isSending = false;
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
  if (!take) {
    await post({ act: 'open' });
    return say(noMicrophone);
  }
  dot.classList.add('sending');
  await take.finish();
  await post({ act: 'quick', take: take.number });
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
    dictation.cancel();
    void post({ act: 'close' });
  },
});
click('tab', () => post({ act: 'unfold' }));
click('app', () => post({ act: 'app' }));
click('end', () => post({ act: 'hangup' }));
click('shot', () => post({ act: 'shot' }));
click('mic', () => (dictation.isRecording ? dictation.end() : dictation.start()));
click('fold', () => post({ act: 'fold' }));
click('close', () => dictation.cancel() || post({ act: 'close' }));
click('call', () => send(true));
click('send', () => send(false));

keepComposedKeys();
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
// At each key, for the words of a dictation go behind what is typed.
text.addEventListener('input', async () => {
  typing++;
  const next = await tell({ act: 'text', text: text.value, added: view.added });
  typing--;
  if (next && typing === 0) render(next);
});
text.addEventListener('keydown', (event) => {
  if (event.key !== 'Enter' || event.shiftKey) return;
  event.preventDefault();
  void send(false);
});
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape' && !dictation.cancel()) void post({ act: 'close' });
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

interface Pulled {
  post(action: BubbleAction): Promise<void>;
  tap(): void;
  /** The pointer stays down without moving. */
  hold?: { begin(): void; end(): void };
}

/** Lets the person move the bubble's window by an element of its page. */
function pullWindow(element: HTMLElement, { post, tap, hold }: Pulled): void {
  let wanted: { x: number; y: number } | undefined;
  let moving = false;

  async function follow(): Promise<void> {
    if (moving) return;
    moving = true;
    while (wanted) {
      const place = wanted;
      wanted = undefined;
      await post({ act: 'move', ...place });
    }
    moving = false;
  }

  element.addEventListener('pointerdown', (down) => {
    if (down.button !== 0) return;
    element.setPointerCapture(down.pointerId);
    const from = { x: down.screenX, y: down.screenY };
    const inside = { x: down.screenX - window.screenX, y: down.screenY - window.screenY };
    let state: 'pressed' | 'pulled' | 'held' = 'pressed';
    const timer =
      hold &&
      setTimeout(() => {
        state = 'held';
        hold.begin();
      }, holdMs);

    const move = ({ screenX, screenY }: PointerEvent) => {
      if (state === 'held') return;
      if (state === 'pressed' && Math.hypot(screenX - from.x, screenY - from.y) < pullPixels) return;
      clearTimeout(timer);
      state = 'pulled';
      wanted = { x: screenX - inside.x, y: screenY - inside.y };
      void follow();
    };
    const end = async (event: PointerEvent) => {
      clearTimeout(timer);
      element.removeEventListener('pointermove', move);
      for (const name of ['pointerup', 'pointercancel'] as const) element.removeEventListener(name, end);
      if (state === 'held') return hold?.end();
      if (state === 'pressed') return event.type === 'pointerup' ? tap() : undefined;
      while (moving || wanted) await new Promise((resolve) => setTimeout(resolve, checkMs));
      await post({ act: 'moved' });
    };
    element.addEventListener('pointermove', move);
    for (const name of ['pointerup', 'pointercancel'] as const) element.addEventListener(name, end);
  });
}
