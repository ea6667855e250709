import { setTimeout as sleep } from 'node:timers/promises';
import type { NamedBy } from '../../../common/browser/element-target.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Point, TimedPoint } from '../../../common/pointer/timed-point.ts';
import { requirePictured } from '../reading/as-read.ts';
import { crashedText } from '../reading/dialog-error.ts';
import { elementOf, type PageElement } from '../reading/page-element.ts';
import { type StepAim, touchedBy } from '../reading/touched-element.ts';
import { closedText } from '../session/devtools-line.ts';
import { SideError } from '../session/side-error.ts';
import type { SideTab } from '../session/side-tab.ts';
import type { StepContext } from './step-context.ts';

export const personText = 'The person is using this tab right now – wait a moment, then try again.';
/** So soon the hand stops when the person touches the tab. */
const sliceMs = 8;
const pressing: unknown[] = ['mousePressed', 'keyDown', 'rawKeyDown', 'Input.insertText'];

/** The page asks something in a window of its own; until that is answered, it answers nothing. */
export class PageAsks extends Error {
  override readonly message = 'The page asked something in a window of its own meanwhile – take a new snapshot.';
}

/** An agent's hand in one step. Once the person has touched the tab, it does nothing more than let go. */
export class Hand {
  /** All that the step has to do to the page is on its way. */
  isDone = false;
  /** How the agent named the step's element. */
  named: NamedBy = 'ref';
  /** The pointer's last move has reached the page. */
  arrived: Promise<unknown> = Promise.resolve();
  readonly #gone: string | undefined;
  #hasActed = false;
  /** What the agent read, and the step goes by. */
  readonly #grounds: (() => Promise<unknown>)[] = [];
  #view?: Promise<{ width: number; height: number }>;

  constructor(
    readonly context: StepContext,
    /** The person's touches count from then on. */
    private readonly since = Date.now(),
  ) {
    this.#gone = context.open.tab.cdp.tab.state.gone;
  }

  get tab(): SideTab {
    return this.context.open.tab;
  }

  get isStopped(): boolean {
    return this.tab.personAt >= this.since;
  }

  checkFree(): void {
    if (this.isStopped) throw new SideError(personText, { personActive: true });
    if (this.tab.dialog) throw new PageAsks();
  }

  /** Of the page's window; 0 when it is not known. */
  get view(): Promise<{ width: number; height: number }> {
    this.#view ??= viewOf(this.tab);
    return this.#view;
  }

  /** What the page answers, unless it asks something itself meanwhile. */
  async until<Answer>(answer: Promise<Answer>): Promise<Answer> {
    let stop = () => {};
    const asked = new Promise<never>((_, reject) => {
      const look = () => {
        if (this.tab.dialog) reject(new PageAsks());
        const { gone } = this.tab.cdp.tab.state;
        if (gone && gone !== this.#gone) reject(this.#goneError(gone));
      };
      stop = this.tab.onEvent(look);
      look();
    });
    return Promise.race([answer, asked]).finally(stop);
  }

  /** From now on the step may have an effect. */
  acts(): void {
    this.checkFree();
    this.#hasActed = true;
    this.tab.usedAt = this.tab.othersAt = Date.now();
  }

  #goneError(how: string): SideError {
    if (!this.#hasActed) return new SideError(how === 'closed' ? closedText : crashedText);
    const text = `The tab ${how} during this step, so it may have run. I look before I repeat it.`;
    return new SideError(text, { mayHaveRun: true });
  }

  element(ref: string): Promise<PageElement> {
    const find = (presses?: boolean) => elementOf(this.context.open, ref, this.context.group, this.named, presses);
    this.#grounds.push(() => find(true));
    return find();
  }

  /** A point of the agent's last picture of the page, where something is to be pressed. */
  async picturedPoint(point: Point): Promise<void> {
    const check = async () => {
      const { open, group } = this.context;
      const touched = await touchedBy(this.tab.cdp, { point }, group);
      if (touched) await requirePictured(open, touched);
    };
    this.#grounds.push(check);
    await this.until(check());
  }

  /** Right before the step: the page had time to change while the pointer was on its way. */
  async checkGrounds(): Promise<void> {
    await this.until(Promise.all(this.#grounds.map((check) => check())));
  }

  /** Fails where the step would reach a part of the page that is closed to the agent. */
  async checkReach(aim: StepAim): Promise<void> {
    const { open, group } = this.context;
    const touched = open.view.isLimited && (await this.until(touchedBy(this.tab.cdp, aim, group)));
    if (touched) open.requireFrame(touched.session, touched.frame);
  }

  async rest(ms: number): Promise<void> {
    const end = performance.now() + ms;
    for (let left = ms; left > 0 && !this.isStopped; left = end - performance.now()) {
      await sleep(Math.min(left, sliceMs));
    }
    if (!this.isDone) this.checkFree();
  }

  /** At the pace of the path. A point whose successor is due already is left out. */
  async follow(path: readonly TimedPoint[], move: (point: Point) => void): Promise<void> {
    const start = performance.now();
    for (const [index, point] of path.entries()) {
      const early = point.t - (performance.now() - start);
      if (early > 1) await this.rest(early);
      const next = path[index + 1];
      if (!next || next.t > performance.now() - start) move(point);
    }
  }

  mouse(type: string, { x, y }: Point, more: JsonObject = {}): Promise<unknown> {
    if (type === 'mouseMoved') this.checkFree();
    else if (type !== 'mouseReleased') this.acts();
    // By the twist, which a person's mouse never has, the page tells whose it is.
    const event = { type, x, y, button: 'none', buttons: 0, pointerType: 'mouse', twist: 1, ...more };
    return this.#send('Input.dispatchMouseEvent', event, type === 'mouseWheel' ? 'wheel' : undefined);
  }

  key(event: JsonObject): Promise<unknown> {
    if (event.type === 'keyUp') return this.#send('Input.dispatchKeyEvent', event);
    this.acts();
    const key = String(event.key);
    return this.#send('Input.dispatchKeyEvent', event, [...key].length === 1 ? 'char' : key);
  }

  insert(text: string): Promise<unknown> {
    this.acts();
    return this.#send('Input.insertText', { text });
  }

  /** `told`: what the page will tell of it, as if it were the person's. */
  #send(method: string, params: JsonObject, told?: string): Promise<unknown> {
    const end = told === undefined ? undefined : this.tab.agentSends(told);
    if (pressing.includes(params.type ?? method)) this.context.hasPressed = true;
    const sent = this.tab.cdp.raw(method, params);
    // Whoever waits for it hears of a failure too.
    sent.then(
      () => end?.(true),
      () => end?.(false),
    );
    return sent;
  }
}

async function viewOf({ cdp }: SideTab): Promise<{ width: number; height: number }> {
  const { cssVisualViewport, cssLayoutViewport } = await cdp.send('Page.getLayoutMetrics');
  const { clientWidth = 0, clientHeight = 0 } = (cssVisualViewport ?? cssLayoutViewport ?? {}) as Record<
    string,
    number
  >;
  return { width: clientWidth, height: clientHeight };
}
