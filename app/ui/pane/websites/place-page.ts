import { effect } from '@preact/signals';
import type { WorkspaceBrowserApi } from '../../../../common/desktop/web-tab-record.ts';
import { floating } from '../../controls/layers/floating.ts';
import { listen, together } from '../../controls/listen.ts';
import { writesHere } from './where-hands-are.ts';

const frameMs = 17;
/** Hands that rested as long may be on their way to a menu. */
const restedMs = 1000;

/** By website, who places it: a view may give its place to another one. */
const placers = new Map<string, object>();

const freshMs = 3000;
/** A menu that waits longer seems to hang. */
const longestWaitMs = 300;

type Browser = Pick<WorkspaceBrowserApi, 'command' | 'capture'>;

/**
 * Keeps the window of a website over its place in the page. Where something of ours has to lie over it, it is hidden,
 * and what it showed last stands in its place: `draw` puts that there. Gives the function that ends it.
 */
export function placePage(
  slot: HTMLElement,
  id: string,
  browser: Browser,
  draw: (dataUrl: string) => Promise<unknown>,
): () => void {
  let frame = 0;
  /** The last command, so that none is repeated. */
  let told = '';
  let hiding = false;
  let covers = 0;
  /** A menu has gone that may never have hidden the page: the keys that it took go back as the page is shown. */
  let wasLeft = false;
  let ended = false;
  let movedAt = 0;
  const picture = new LastPicture(async () => (await browser.capture(id)).dataUrl, draw);
  const placer = {};
  placers.set(id, placer);

  function tell(command: Parameters<Browser['command']>[0]): void {
    const text = JSON.stringify(command);
    if (text === told) return;
    told = text;
    const isWriting = command.action === 'show' && writesHere();
    // The next change tells it again.
    Promise.resolve(browser.command(isWriting ? { ...command, writing: true } : command)).catch(() => (told = ''));
  }

  const hide = () => tell({ action: 'hide', id });

  function settle(): void {
    frame = 0;
    if (ended) return;
    const isThere = document.visibilityState === 'visible' && slot.checkVisibility({ visibilityProperty: true });
    const bounds = isThere ? boundsIn(slot) : undefined;
    if (!bounds) hide();
    else if (!isCovered(slot)) {
      const cut = passingOver(slot);
      // Beside the notice, the website goes on as its picture.
      if (cut > 0 && !told.includes('"cut"')) void picture.refresh();
      if (wasLeft) told = '';
      wasLeft = false;
      tell({ action: 'show', id, bounds: { ...bounds, ...(cut > 0 && { cut }) } });
    } else if (told.includes('"show"')) void leavePicture();
    else hide();
  }

  /** The page goes only once its picture is drawn, or the place would flash. */
  async function leavePicture(): Promise<void> {
    if (hiding) return;
    hiding = true;
    await picture.ready();
    hiding = false;
    if (!ended && isCovered(slot)) hide();
    later();
  }

  function later(): void {
    frame ||= requestAnimationFrame(settle);
  }

  function onMove(): void {
    const now = performance.now();
    if (now - movedAt > restedMs && told.includes('"show"')) void picture.refresh();
    movedAt = now;
  }

  /** The desktop may have hidden the page by itself. */
  function afresh(): void {
    told = '';
    later();
  }

  const sizes = new ResizeObserver(later);
  sizes.observe(slot);
  sizes.observe(document.body);
  return together(
    effect(() => {
      // A popover gets its place, and a notice its words, after it is there.
      for (const element of floating.value) sizes.observe(element);
      wasLeft ||= floating.value.length < covers;
      covers = floating.value.length;
      later();
    }),
    listen(document, 'pointermove', onMove),
    listen(window, 'resize', afresh),
    listen(document, 'visibilitychange', afresh),
    listen(document, 'transitionend', later),
    listen(document, 'animationend', later),
    () => {
      ended = true;
      cancelAnimationFrame(frame);
      sizes.disconnect();
      // The next website comes first, or the place would flash.
      setTimeout(() => placers.get(id) === placer && placers.delete(id) && hide(), 2 * frameMs);
    },
  );
}

/** In whole points; nothing for a place without room. */
function boundsIn(slot: HTMLElement) {
  const { left, top, right, bottom } = slot.getBoundingClientRect();
  const [x, y] = [Math.ceil(left - 0.01), Math.ceil(top - 0.01)];
  const [width, height] = [Math.floor(right + 0.01) - x, Math.floor(bottom + 0.01) - y];
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}

/** The place of passing notices is wider than they are, and lets presses through. */
const isPassing = (element: HTMLElement) => getComputedStyle(element).pointerEvents === 'none';

function isCovered(slot: HTMLElement): boolean {
  const over = floating.peek().filter((element) => !element.contains(slot));
  return over.some(
    (element) => element instanceof HTMLDialogElement || (!isPassing(element) && overlap(element, slot)),
  );
}

/** How far down passing notices lie over the place. Whoever works there goes on below them. */
function passingOver(slot: HTMLElement): number {
  const notices = floating.peek().filter(isPassing);
  const over = notices.flatMap(({ children }) => [...children]).filter((notice) => overlap(notice, slot));
  const { top } = slot.getBoundingClientRect();
  return Math.max(0, ...over.map((notice) => Math.ceil(notice.getBoundingClientRect().bottom - top)));
}

function overlap(one: Element, slot: HTMLElement): boolean {
  const { left, top, right, bottom } = slot.getBoundingClientRect();
  const box = one.getBoundingClientRect();
  const overlaps = box.left < right - 1 && box.right > left + 1 && box.top < bottom - 1 && box.bottom > top + 1;
  return overlaps && box.width > 0 && box.height > 0;
}

/** What a website showed last. It is drawn beneath the website's own window, which can then go at any moment. */
class LastPicture {
  #takenAt = -Infinity;
  #taking?: Promise<void>;

  constructor(
    private readonly take: () => Promise<string>,
    /** Resolves once it is on the screen. */
    private readonly draw: (dataUrl: string) => Promise<unknown>,
  ) {}

  /** An older one does where no new one comes in time; that still follows. */
  async ready(): Promise<void> {
    if (performance.now() - this.#takenAt < freshMs) return;
    await Promise.race([this.refresh(), new Promise((resolve) => setTimeout(resolve, longestWaitMs))]);
  }

  refresh(): Promise<void> {
    this.#taking ??= this.#renew().finally(() => (this.#taking = undefined));
    return this.#taking;
  }

  async #renew(): Promise<void> {
    const at = performance.now();
    const dataUrl = await this.take().catch(() => undefined);
    if (dataUrl === undefined) return;
    await this.draw(dataUrl);
    this.#takenAt = at;
  }
}
