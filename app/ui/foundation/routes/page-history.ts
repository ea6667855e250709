import { listen } from '../../controls/listen.ts';

// Nothing else in the page adds to the browser's history. A layer that covers the screen has an entry of its own there.

const layerMarkKey = 'tamsel-layer';
/** A step back that a frame in the page has used up is never reported. */
const longestStepMs = 1000;

/** The browser takes a step back later, and would undo what is written until then. */
let afterStep: (() => void)[] | undefined;

/** A layer's entry does not outlive its screen: the next address takes its place. */
export function showAddress(hash: string, replace: boolean): void {
  inTurn(() => {
    if (hash === location.hash && !replace) return;
    if (replace || onLayerEntry()) history.replaceState(null, '', hash);
    else history.pushState(null, '', hash);
  });
}

export function setLayerEntry(wanted: boolean): void {
  inTurn(() => {
    if (wanted === onLayerEntry()) return;
    if (wanted) history.pushState({ [layerMarkKey]: true }, '', location.hash);
    else stepBack();
  });
}

/** Tells when the person, not the page, has moved through the history. */
export function onPersonsStep(listener: () => void): () => void {
  return listen(window, 'popstate', () => afterStep || listener());
}

function onLayerEntry(): boolean {
  return history.state?.[layerMarkKey] === true;
}

function inTurn(write: () => void): void {
  if (afterStep) afterStep.push(write);
  else write();
}

function stepBack(): void {
  const waiting: (() => void)[] = [];
  const done = () => {
    if (afterStep !== waiting) return;
    afterStep = undefined;
    for (const write of waiting) inTurn(write);
  };
  afterStep = waiting;
  addEventListener('popstate', done, { once: true });
  setTimeout(done, longestStepMs);
  history.back();
}
