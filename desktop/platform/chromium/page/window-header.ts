// The window has no frame of the system's: its buttons stand in the page's header line, which also moves it.

export interface ButtonsLook {
  symbols: string;
  height: number;
}

export type WindowButton = 'minimize' | 'maximize' | 'close';

const width = 46;
const symbols: [WindowButton, string, string][] = [
  ['minimize', 'Minimize', 'M3 8.5h10'],
  ['maximize', 'Maximize', 'M3.5 3.5h9v9h-9z'],
  ['close', 'Close', 'M3.5 3.5l9 9m0-9l-9 9'],
];
const ownPresses =
  'a, button, input, select, textarea, label, summary, [role], [tabindex], [contenteditable], [draggable=true]';

let host: HTMLElement | undefined;
let height = 0;

export function drawButtons(look: ButtonsLook, press: (button: WindowButton) => void): void {
  height = look.height;
  host ??= addButtons(press);
  const root = document.documentElement;
  root.style.setProperty('--window-buttons', `${symbols.length * width}px`);
  host.style.cssText = `position:fixed;inset:0 0 auto auto;margin:0;border:0;padding:0;display:flex;height:${look.height}px;background:none;color:${look.symbols}`;
  // Above a dialog that has been opened since.
  if (host.matches(':popover-open')) host.hidePopover();
  host.showPopover();
}

/** Says, as the pointer moves, whether a press under it would move the window. */
export function watchHandle(tell: (isHandle: boolean) => void): void {
  let told = false;
  const look = ({ clientX, clientY, target }: PointerEvent) => {
    const isOnLine = clientY < height && clientX < innerWidth - symbols.length * width;
    const isHandle = isOnLine && target instanceof Element && !target.closest(ownPresses);
    say(isHandle);
  };
  const say = (isHandle: boolean) => isHandle !== told && tell((told = isHandle));
  // Out of the window, it is on nothing of ours.
  addEventListener('pointerout', ({ relatedTarget }) => relatedTarget || say(false), { capture: true, passive: true });
  for (const event of ['pointermove', 'pointerover'] as const)
    addEventListener(event, look, { capture: true, passive: true });
}

function addButtons(press: (button: WindowButton) => void): HTMLElement {
  const place = document.createElement('div');
  place.popover = 'manual';
  const shadow = place.attachShadow({ mode: 'closed' });
  const style = document.createElement('style');
  style.textContent = `button{all:unset;display:grid;place-items:center;width:${width}px;height:100%}
    button:hover{background:#8883}button:last-child:hover{background:#c42b1c;color:#fff}
    svg{width:16px;fill:none;stroke:currentColor}
    @media print{:host{display:none!important}}`;
  shadow.append(style);
  for (const [name, label, path] of symbols) {
    const button = document.createElement('button');
    button.title = label;
    button.setAttribute('aria-label', label);
    button.innerHTML = `<svg viewBox="0 0 16 16" aria-hidden="true"><path d="${path}"/></svg>`;
    button.onclick = () => press(name);
    shadow.append(button);
  }
  document.documentElement.append(place);
  pressUnderDialogs(place, press);
  return place;
}

/** An open dialog keeps every click from what lies outside it. The window can be closed all the same. */
function pressUnderDialogs(place: HTMLElement, press: (button: WindowButton) => void): void {
  const look = (event: MouseEvent) => {
    const fromRight = Math.floor((innerWidth - event.clientX) / width);
    const [name] = symbols.at(-1 - fromRight) ?? [];
    if (event.target === place || event.clientY >= height || !name) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type === 'click') press(name);
  };
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'] as const)
    addEventListener(type, look, true);
}
