import { throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { cutText, firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import {
  defaultSwipeMs,
  type Opened,
  type OpenTarget,
  type PhoneDevice,
  type PhoneDriver,
  type PhonePicture,
  type PhonePoint,
  type PhoneState,
  type PhoneTree,
  type Said,
  type StepOptions,
  type Swipe,
} from '../phone-records.ts';
import type { AppStep, AppSteps } from './app-steps.ts';
import { readPicture, readState, readTree } from './read-answers.ts';
import { withNewerApp } from './step-failures.ts';

export const appTransport = 'tamsel-app';

const oldForBubble = 'Seeing and tapping Tamsel’s bubble needs a newer Tamsel app on this phone (it updates itself).';
const longestLine = 120;
const longestButton = 40;
const mostButtons = 8;

/** Steps on phones with the Tamsel app, which the person has turned phone use on for. */
export class PhoneAppDriver implements PhoneDriver {
  constructor(readonly steps: AppSteps) {}

  devices(): PhoneDevice[] {
    const { phones } = this.steps;
    return phones.ids().map((serial) => {
      const { model, ready } = phones.get(serial) ?? {};
      const state = ready ? 'device' : 'phone use off';
      return { serial, name: phones.nameOf(serial), state, model, transport: appTransport };
    });
  }

  async screenshot(wanted?: string, options: StepOptions = {}): Promise<PhonePicture> {
    const { bubble } = options;
    const { serial, answer } = await this.#ask(wanted, { op: 'screenshot', args: bubble ? { bubble } : {} }, options);
    if (bubble && answer.data && answer.bubble !== true) throwUnavailable(oldForBubble);
    return readPicture(serial, answer);
  }

  async state(wanted?: string, options: StepOptions = {}, aside = false): Promise<PhoneState> {
    const asked = this.#ask(wanted, { op: 'state', args: { aside }, deadlineMs: 6 * secondMs }, options);
    const old = 'Waiting needs a newer Tamsel website build on this phone.';
    const { serial, answer } = await withNewerApp('state', old, asked);
    return readState(serial, answer);
  }

  async uiTree(wanted?: string, options: StepOptions = {}): Promise<PhoneTree> {
    const { bubble, passive } = options;
    const args = { ...(passive && { passive }), ...(bubble && { bubble }) };
    const { serial, answer } = await this.#ask(wanted, { op: 'ui_tree', args }, options);
    if (bubble && answer.bubble !== true) throwUnavailable(oldForBubble);
    return readTree(serial, answer);
  }

  async tap(wanted: string | undefined, { x, y }: PhonePoint, options: StepOptions = {}): Promise<void> {
    const op = options.bubble ? 'bubble_tap' : 'tap';
    const step = { op, args: { x: Math.round(x), y: Math.round(y) }, acts: true };
    await withNewerApp('bubble_tap', `${oldForBubble} Nothing was touched.`, this.#ask(wanted, step, options));
  }

  async swipe(wanted: string | undefined, swipe: Swipe, options: StepOptions = {}): Promise<void> {
    const { from, to, via = [], durationMs = defaultSwipeMs } = swipe;
    const between = via.length > 0 && { via: via.flatMap(({ x, y }) => [x, y]) };
    const args = { x1: from.x, y1: from.y, x2: to.x, y2: to.y, durationMs, ...between };
    await this.#ask(wanted, { op: 'swipe', args, acts: true }, options);
  }

  async type(wanted: string | undefined, text: string, options: StepOptions = {}): Promise<string | undefined> {
    const { answer } = await this.#ask(wanted, { op: 'type', args: { text }, acts: true }, options);
    return typeof answer.text === 'string' ? answer.text : undefined;
  }

  async key(wanted: string | undefined, key: string, options: StepOptions = {}): Promise<string> {
    const { answer } = await this.#ask(wanted, { op: 'key', args: { key }, acts: true }, options);
    return asText(answer.key) || key;
  }

  async open(wanted: string | undefined, target: OpenTarget, options: StepOptions = {}): Promise<Opened> {
    const { answer } = await this.#ask(wanted, { op: 'open', args: target, acts: true }, options);
    const { url, package: name, app = '' } = target;
    const opened = asText(answer.opened) || url || name || app;
    if (answer.already) return { opened, already: true };
    return answer.biometric ? { opened, biometric: true } : { opened };
  }

  async say(
    wanted: string | undefined,
    text: string,
    buttons?: readonly string[],
    options: StepOptions = {},
  ): Promise<Said> {
    const line = cutText(oneLine(text), longestLine);
    if (!line) throwBadRequest('phone.say needs a text.');
    const named = (buttons ?? []).map((button) => cutText(oneLine(button), longestButton)).filter(Boolean);
    const own = [...new Set(named)].slice(0, mostButtons);
    const isPlainYes = own.length === 0 || own.join() === '✓';
    const asking = buttons && { ask: true, ...(!isPlainYes && { buttons: own }) };
    const deadlineMs = buttons ? 75 * secondMs : undefined;
    const step = { op: 'say', args: { text: line, ...asking }, deadlineMs, acts: true };
    const { serial, answer } = await this.#ask(wanted, step, options);
    if (!buttons) return { serial };
    if (answer.wrote === true) return { serial, wrote: true };
    return { serial, answer: firstChars(asText(answer.answer), longestButton) || 'none' };
  }

  async #ask(wanted: string | undefined, step: AppStep, options: StepOptions) {
    const serial = this.steps.phones.pick(wanted);
    const answer: JsonObject = asObject(await this.steps.ask(serial, step, options));
    return { serial, answer };
  }
}
