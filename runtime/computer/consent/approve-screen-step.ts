import type { WindowRecord } from '../../../common/desktop/hands.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { approveStep, commitChecksOn } from '../../consent/approve-step.ts';
import { refusePaste } from '../../consent/refuse-paste.ts';
import type { StepFacts } from '../../consent/step-facts.ts';
import { paymentSight } from '../../consent/way-to-pay.ts';
import { Yes } from '../../security/gate/yes.ts';
import { isOffice, runsCommands } from '../../security/programs.ts';
import { passGate, verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import { backToWork } from '../tools/back-to-work.ts';
import { listWindows } from '../tools/known-windows.ts';
import { approveWritten } from './approve-written.ts';
import { siteOfFormula } from './fetching-formula.ts';
import { readOutOfSight } from './out-of-sight.ts';
import { readScreenStep, windowAt } from './read-screen-step.ts';
import { wholeWindow } from './window-facts.ts';

export interface ScreenCommit {
  /** Named as the steps of a browser are. */
  action: string;
  key?: string;
  /** What is typed. */
  value?: string;
  at?: Point;
  /** Of a drag, which ends at `at`. */
  from?: Point;
  /** It confirms what the window shows, as a PIN does. */
  confirms?: boolean;
  /** Without it and without a point, the step goes to whatever has the keyboard. */
  element?: { rid: string; window: number; name: string; role: string };
}

/**
 * Asks before a step that would send, publish or pay, by the same rules as in a browser, and before one that types into a
 * shell or writes a password. Throws the refusal.
 */
export async function approveScreenStep(context: ToolRun, step: ScreenCommit): Promise<Yes> {
  const { action, value, at, from } = step;
  const key = step.key && driverKeys(step.key);
  refusePaste(context, key ?? '', 'computer.type');
  await approveCommands(context, step);
  await approveFormula(context, step);
  await approveWritten(context, { ...step, key });
  if (!commitChecksOn(context)) return Yes.to(context.agent.id);
  const { secrets } = context.services;

  let front: number | undefined;
  let window: number | undefined;
  let isAnswered = false;
  const target = async (): Promise<Omit<StepFacts, 'action'>> => {
    if (isAnswered) await backToWork(context, front);
    const windows = await listWindows(context);
    // What stands there is read once more after the person's yes.
    isAnswered = true;
    front ??= windows.find(({ foreground }) => foreground)?.hwnd;
    const readAt = (point?: Point) => readScreenStep(context, { ...step, key, at: point }, windows);
    // What is slid to pay lies where a drag begins, and what is dropped goes to its end.
    const slid = from && (await readAt(from));
    const facts = slid && paymentSight(slid) === 'shown' ? slid : await readAt(at);
    window = facts.window;
    return facts;
  };
  return approveStep(
    context,
    { action, key, value },
    {
      target,
      outOfSight: () => readOutOfSight(context, window),
      shown: (text) => secrets.redact(text),
      asks: '',
      call: at ? undefined : context.yes,
      isOutdated: () => false,
    },
  );
}

/** What is typed into a terminal runs as a command does, and so may what a click or a drag pastes there. */
async function approveCommands(context: ToolContext, { action, key, value, at, element }: ScreenCommit): Promise<void> {
  if (verdictFor(context, { capability: 'commands' }) === 'open') return;
  const window = await windowOf(context, { at, element });
  if (!window || !runsCommands(window)) return;
  const { process, title } = window;
  const [where, risk] = isOffice(process)
    ? [`the window "${brief(title, 80)}" of ${process}`, 'run a macro']
    : [`the terminal ${process}`, 'paste a command'];
  const isTyped = value !== undefined || key !== undefined;
  const summary = isTyped ? `Type into ${where}` : `Use the mouse in ${where}, which may ${risk}`;
  const effect = { summary, given: value ?? key ?? element?.name };
  await passGate(
    { name: 'computer.terminal', args: { process, action, value, key, element: element?.name }, effect },
    [{ capability: 'commands' }],
    context,
  );
}

/** A formula may send what stands in a table to a site. Typed anywhere, it could be pasted there. */
async function approveFormula(context: ToolContext, { value = '', at, element }: ScreenCommit): Promise<void> {
  if (verdictFor(context, { capability: 'web' }) === 'open') return;
  const window = await windowOf(context, { at, element });
  const before = window && isOffice(window.process) ? await writtenIn(context, window) : [];
  for (const text of [value, ...before.map((written) => written + value)]) {
    const site = siteOfFormula(text);
    if (site === undefined) continue;
    const summary = `Enter a formula that asks ${site || 'a site'} with what the table holds`;
    const step = { name: 'computer.formula', args: { text }, effect: { summary, given: text } };
    await passGate(step, [{ capability: 'web', site }], context);
    return;
  }
}

/** What is being written in a cell, or stands in a dialog that helps with that. */
async function writtenIn({ services, signal }: ToolContext, { hwnd, title }: WindowRecord): Promise<string[]> {
  const isDialog = !/ [-–—] /.test(title);
  const tree = await services.computer.helper.call('tree', { hwnd, ...wholeWindow }, { signal }).catch(() => undefined);
  const fields = tree?.nodes.filter(({ role, focused }) => role === 'edit' && (focused || isDialog)) ?? [];
  return fields.flatMap(({ value }) => (value ? String(value) : []));
}

async function windowOf(
  context: ToolContext,
  { at, element }: Omit<ScreenCommit, 'action'>,
): Promise<WindowRecord | undefined> {
  const windows = await listWindows(context);
  return element ? windows.find(({ hwnd }) => hwnd === element.window) : windowAt(windows, at);
}

/** "ctrl+return" as a browser's driver takes it, which holds each key down for the next: "v+ctrl" is pressed as "ctrl+v". */
function driverKeys(keys: string): string {
  const names: Record<string, string> = {
    ctrl: 'Control',
    win: 'Meta',
    super: 'Meta',
    cmd: 'Meta',
    return: 'Enter',
    esc: 'Escape',
    del: 'Delete',
  };
  const parts = keys.trim().split(/\s*\+\s*/);
  const named = parts.map((part) => names[part.toLowerCase()] ?? part);
  const isHeld = (part: string) => /^(control|meta|alt|shift)$/i.test(part);
  return [...named.filter(isHeld), ...named.filter((part) => !isHeld(part))].join('+');
}
