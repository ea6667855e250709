import type { PageFacts } from '../../../common/browser/element-facts.ts';
import type { ElementTarget } from '../../../common/browser/element-target.ts';
import { HiddenValues } from '../../../common/browser/hidden-values.ts';
import type { DescribedStep, SideAnswer } from '../../../common/browser/side-answer.ts';
import { foreignRefText, isSideRef, type SideStep, sideStepActions } from '../../../common/browser/side-request.ts';
import { retold, type ToldText, told, toldLines } from '../../../common/browser/told-text.ts';
import { pressesPlace, webSteps } from '../../../common/browser/web-steps.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { MotionStyle } from '../../../common/pointer/timed-point.ts';
import { secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { approveText } from '../../consent/approve-password.ts';
import { approveStep, commitChecksOn } from '../../consent/approve-step.ts';
import { entersText, pressKind } from '../../consent/step-kinds.ts';
import { registrableDomain, siteOf } from '../../net/sites.ts';
import { careOf } from '../../security/secrets/kind-rules.ts';
import { approveReceiver } from '../../security/secrets/tools/approve-receiver.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { wasRead } from '../act/commit-check.ts';
import { type ToolStep, targetOf } from '../act/step-fields.ts';
import { targetName } from '../steps/resolve-target.ts';
import type { WindowLine, WindowRequest } from './ask-window.ts';

/** They change nothing of what else is on a page, or seldom. */
const quiet = ['fill', 'check', 'uncheck', 'hover', 'scroll', 'scroll_into_view'];
const mostJudgements = 3;
const mostShown = 8;

type Place = Pick<WindowRequest, 'tab' | 'space'>;
type Options = Pick<WindowRequest, 'pace'> & { motion?: MotionStyle };

interface WaitingStep {
  sent: SideStep;
  judged?: Judgement;
  /** Whether it may be taken, on the page that is there now. */
  judge?(): Promise<Judgement>;
}

type Judgement = Pick<SideStep, 'expect' | 'asks' | 'judgedOn'>;

/** Ends the batch; what was done stands. */
class Stopped extends Error {}

/**
 * An agent's steps in one of the person's tabs. They go there together, as far as nothing has to be found, filled in or
 * asked for in between.
 */
export class PersonSteps {
  readonly #waiting: WaitingStep[] = [];
  readonly #changes: ToldText[] = [];
  #answer: SideAnswer = { ok: true, done: 0 };

  constructor(
    private readonly context: ToolRun,
    private readonly line: WindowLine,
    private readonly place: Place,
    private readonly options: Options,
    private readonly steps: readonly ToolStep[],
  ) {}

  async run(): Promise<SideAnswer & { done: number }> {
    const { steps } = this;
    for (const [index, step] of steps.entries()) {
      const problem = problemOf(step);
      if (problem) throwBadRequest(steps.length > 1 ? `Nothing ran. Step ${index + 1}: ${problem}` : problem);
    }
    const checks = commitChecksOn(this.context);
    try {
      await this.#begin();
      for (const step of steps) await this.#add(step, checks || entersText(step));
      await this.#send();
    } catch (error) {
      if (!(error instanceof Stopped))
        this.#answer = { ...this.#answer, ok: false, error: retold(() => errorText(error)) };
    }
    const { done = 0 } = this.#answer;
    return { ...this.#answer, done, changes: toldLines(this.#changes) };
  }

  async #add(step: ToolStep, checks: boolean): Promise<void> {
    const words = wordsOf(step);
    const sent = toSideStep(step, words ? await this.#find(words) : step.ref);
    if (secretIdOf(step.value)) await this.#fillIn(sent, secretIdOf(step.value) ?? '');
    const judge = checks ? () => this.#approve(step, sent) : undefined;
    this.#waiting.push({ sent, judged: await judge?.(), judge });
  }

  /** Where a question named a site, the steps begin there or not at all. */
  async #begin(): Promise<void> {
    const { yes } = this.context;
    if (yes.named?.site === undefined) return;
    const { url } = await this.#describe({ action: 'scroll' });
    yes.require({ site: siteOf(url) });
  }

  async #find(words: NonNullable<ReturnType<typeof wordsOf>>): Promise<string> {
    if (!this.#waiting.every(({ sent }) => quiet.includes(sent.action))) await this.#send();
    const find = async () =>
      refIn(
        (await this.line.ask({ ...this.place, action: 'find', forStep: true, query: queryOf(words) })).text ?? '',
        words,
      );
    return find().catch(async (error: unknown) => {
      if (this.#waiting.length === 0) throw error;
      // It may come with what is filled in before.
      await this.#send();
      return find();
    });
  }

  /** A stored value goes to the site that it belongs to, or where the person said yes. */
  async #fillIn(sent: SideStep, id: string): Promise<void> {
    const { context } = this;
    const { services, yes } = context;
    if (sent.action !== 'fill' && sent.action !== 'type') throwBadRequest('A stored secret is used with fill or type.');
    const { host, formHosts } = await this.#describe({ ...sent, value: '•' });
    for (const one of [host, ...formHosts]) await approveReceiver(context, id, one);
    const value = await services.secrets.use(id, yes, host);
    // Nobody was asked about the Enter that it would press.
    if (sent.action === 'type' && /[\r\n]/.test(value)) {
      throwBadRequest('A stored secret of several lines is used with fill.');
    }
    Object.assign(sent, { value, secret: { host, formHosts, care: careOf(services.secrets.find(id)?.row.kind) } });
  }

  /** What the page must still say, and still ask, when the step is taken. */
  async #approve(step: ToolStep, sent: SideStep): Promise<Judgement> {
    const { context } = this;
    const hidden = new HiddenValues();
    let others: DescribedStep['others'] = [];
    const look = async () => {
      const described = await this.#describe(sent);
      hidden.learn(described.hidden);
      others = described.others;
      return described;
    };
    // Enter may say yes to what the page asks in a window of its own.
    const first = step.action === 'press' && pressKind(step.key ?? '') ? await look() : undefined;
    const { type = '', message = '' } = first?.dialog ?? {};
    const site = (url = '') => registrableDomain(url);
    let url = '';
    let judgedOn: PageFacts | undefined;
    const reading = {
      async target() {
        const { target, ...page } = await look();
        url = target?.url ?? page.url;
        if (target && goesToWhatIsThere(step)) {
          judgedOn = { address: target.address, loadedAt: target.loadedAt };
        }
        return target ?? { url, title: page.title };
      },
      shown: (text: string) => hidden.redact(text),
      asks: ['confirm', 'prompt'].includes(type) ? message : '',
      isRead: wasRead(context, this.steps, step.x === undefined ? undefined : { x: step.x, y: step.y ?? 0 }),
      call: step.x === undefined ? context.yes : undefined,
      isOutdated: (since: number) => others.some((other) => other.at > since && site(other.url) === site(url)),
    };
    const typed = { ...step, value: sent.secret ? '' : step.value, files: undefined };
    await approveText(context, typed, reading);
    const { named: expect } = await approveStep(context, typed, reading);
    return {
      ...(first?.dialog ? {} : expect ? { expect } : judgedOn && { judgedOn }),
      ...(first && { asks: message }),
    };
  }

  async #describe(step: SideStep): Promise<DescribedStep & { url: string; title: string }> {
    await this.#send();
    const asked = { ...this.place, action: 'describe' as const, steps: [step] };
    const answer = await this.line.ask(asked, 'steps');
    const { step: described, tab, url = told``, title = told`` } = answer;
    this.#answer = { tab, url, title, ...this.#answer };
    if (described) return { ...described, url, title };
    if (!answer.ok) {
      this.#answer = { ...this.#answer, ...answer, done: this.#answer.done };
      throw new Stopped();
    }
    throw new OstrelError('unavailable', 'The step could not be looked at, so it was not taken.');
  }

  async #send(): Promise<void> {
    const steps = this.#waiting.splice(0);
    const [first] = steps;
    if (!first) return;
    let answer = await this.#act(steps);
    // Whatever was judged was the first to wait: to look at it, all before it had been sent.
    for (let times = 1; answer.unjudged && first.judge && times < mostJudgements; times++) {
      first.judged = await first.judge();
      answer = await this.#act(steps);
    }
    const { done = answer.ok ? steps.length : 0, changes } = answer;
    this.#answer = { ...this.#answer, ...answer, done: (this.#answer.done ?? 0) + done };
    if (changes) this.#changes.push(changes);
    if (!answer.ok) throw new Stopped();
  }

  async #act(steps: readonly WaitingStep[]): Promise<SideAnswer> {
    const { signal } = this.context;
    const cancel = () =>
      void this.line.ask({ ...this.place, action: 'wait', wait: { cancel: true } }, 'wait').catch(() => {});
    signal.addEventListener('abort', cancel, { once: true });
    const asked = steps.map(({ sent, judged }) => ({ ...sent, ...judged }));
    return this.line
      .ask({ ...this.place, ...this.options, action: 'act', steps: asked }, 'steps')
      .finally(() => signal.removeEventListener('abort', cancel));
  }
}

/** The words by which the element is looked for. */
function queryOf({ role = '', name, label, placeholder, text }: ElementTarget): string {
  return `${role} ${nameOf({ name, label, placeholder, text })}`.trim();
}

/** The ref of the one line of the page's outline that the agent means. */
function refIn(found: string, target: ElementTarget): string {
  const { role, exact, nth } = target;
  const name = nameOf(target);
  const isNamed = (line: string) => line.includes(JSON.stringify(name)) || line.endsWith(`: ${name}`);
  const lines = found
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => refOf(line) !== undefined)
    .filter((line) => !role || line.replace(/^- /, '').split(/[\s:]/)[0]?.toLowerCase() === role.toLowerCase())
    .filter((line) => !(exact && name) || isNamed(line));
  const named = lines.filter((line) => name && isNamed(line));
  // "Save" means the button "Save", though "Save as" holds the word too.
  const meant =
    nth === undefined ? (lines.length > 1 && named.length === 1 ? named : lines) : lines.slice(nth, nth + 1);
  const [line = ''] = meant;
  const ref = refOf(line);
  if (ref !== undefined && meant.length === 1) return ref;
  const what = targetName(target);
  if (lines.length === 0) throw new OstrelError('not_found', `Nothing in the person's tab matches ${what}.`);
  throw new OstrelError(
    'conflict',
    `${lines.length} elements match ${what}: ${lines.slice(0, mostShown).join('; ')} – I take the ref of the one I mean, or nth.`,
  );
}

function nameOf({ name, label, placeholder, text }: ElementTarget): string {
  return name || label || placeholder || text || '';
}

function refOf(line: string): string | undefined {
  return /\[ref=((?:f\d+)?s\d+)\]/.exec(line)?.[1];
}

/** Why the person's browser does not take the step. */
function problemOf(step: ToolStep): string | undefined {
  const { action, ref, toRef, role, label, placeholder, text, css, x, y, value } = step;
  if (!sideStepActions.some((one) => one === action)) {
    return `${action} works in my own browser, not in the person's.`;
  }
  const foreign = [ref, toRef].find((one) => one && !isSideRef(one));
  if (foreign) return foreignRefText(foreign);
  const hasWords = [role, label, placeholder, text].some(Boolean);
  if (css && !ref && !hasWords) {
    return "A css selector works in my own browser; in the person's browser I name the element by ref or by its words.";
  }
  const { needs } = webSteps[action];
  const hasPoint = needs === 'place' && x !== undefined && y !== undefined;
  if (!ref && !hasWords && !hasPoint && (needs !== 'nothing' || secretIdOf(value))) {
    return "This step needs an element: in the person's browser I name it by ref (browser.snapshot or browser.find there) or by its words.";
  }
  return undefined;
}

/** To whatever is there by then; any other step goes to its element, which no other page has. */
function goesToWhatIsThere({ action }: ToolStep): boolean {
  return pressesPlace(action) || webSteps[action].by === 'keys';
}

/** `ref`: of the element that the agent named by its words. */
function toSideStep(step: ToolStep, ref = step.ref): SideStep {
  const { action, value, values, key, amount, x, y, toRef, toX, toY } = step;
  return {
    action: action as SideStep['action'],
    ...(ref && { ref }),
    ...(ref !== step.ref && { named: step.nth === undefined ? ('words' as const) : ('place' as const) }),
    ...(value !== undefined && { value }),
    ...(values && { values }),
    ...(key !== undefined && { key }),
    ...(amount !== undefined && { dy: amount }),
    ...(webSteps[action].needs === 'place' && x !== undefined && y !== undefined && { x, y }),
    ...(action === 'drag' && toRef && { toRef }),
    ...(action === 'drag' && toX !== undefined && toY !== undefined && { toX, toY }),
  };
}

/** The words by which the agent names the element; nothing when it gives a ref, or none. */
function wordsOf(step: ToolStep) {
  const target = targetOf(step);
  return target && !target.ref && [target.role, target.label, target.placeholder, target.text].some(Boolean)
    ? target
    : undefined;
}
