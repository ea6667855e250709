import type { FilledField } from '../../../common/browser/element-facts.ts';
import type { WebStepAction } from '../../../common/browser/web-steps.ts';
import type { WindowRecord } from '../../../common/desktop/hands.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { passwordWords } from '../../../common/secrets/secret-field-labels.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import { approveLink } from '../../consent/approve-link.ts';
import { approvePassword } from '../../consent/approve-password.ts';
import { approveStep, commitChecksOn, isCareful } from '../../consent/approve-step.ts';
import { refusePaste } from '../../consent/refuse-paste.ts';
import { joined, pricedRows } from '../../consent/screen-words.ts';
import type { OutOfSight, StepFacts } from '../../consent/step-facts.ts';
import { entersText } from '../../consent/step-kinds.ts';
import { paymentSight } from '../../consent/way-to-pay.ts';
import {
  isBrowser,
  isFileShortcut,
  isMail,
  isOffice,
  keepsToItself,
  runsCommands,
  showsOthers,
} from '../../security/programs.ts';
import { passGate, verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import { askedOf } from '../tools/asked-windows.ts';
import { backToWork, windowInFront } from '../tools/back-to-work.ts';
import { listWindows, otherWindowError, topmostAt, windowName } from '../tools/known-windows.ts';
import { isInDropDown, readNode, siteIn, wholeWindow, windowFacts } from './window-facts.ts';

/** As a table takes one. Other signs than "=" begin plain texts, too. */
const formula = /(?:^|[\t\r\n])\s*(=|[+@-](?=\S))([^\t\r\n]*)/g;
/** They ask other PCs, whatever the table's language calls them, with what stands in its cells. */
const fetching = /(?:[\p{L}.]*(?:WEB|ВЕБ)[\p{L}.]+|[\p{L}.]+WEB|NETTJENESTE|VERKKOPALVELU|DDE|RTD|IMAGE|BILD)\s*\(/iu;
const address = /\b[a-z]+:\/\/[^\s"'#)\]]+/i;

/** Rows of a list behind another tab, such as what is attached to a letter. */
const rows = new Set(['listitem', 'dataitem', 'treeitem']);
const fileName = /(?:^|[/\\])[^/\\\n]+\.[\p{L}\d]{1,8}$/u;
const mostBeside = 4;

interface ScreenCommit {
  /** Named as the steps of a browser are. */
  action: WebStepAction;
  key?: string;
  /** What is typed. */
  value?: string;
  at?: Point;
  /** Of a drag, which ends at `at`. */
  from?: Point;
  /** It confirms what the window shows, as a PIN does. */
  confirms?: boolean;
  /** Of keys: the window that the agent means; by default the one in front, or which the person was asked about. */
  into?: number;
  /** Without it and without a point, the step goes to whatever has the keyboard. */
  element?: { rid: string; window: number; name: string; role: string };
}

/**
 * Asks before a step that would send, publish or pay, by the same rules as in a browser, and before one that types into a
 * shell or writes a password. Throws the refusal. Gives the window that alone may get the step: for keys the one that the agent
 * means, which has to be the one that was judged. Nothing for a mouse that nobody was asked about: it may be at a frame, which
 * lies over other windows.
 */
export async function approveScreenStep(context: ToolRun, step: ScreenCommit): Promise<number | undefined> {
  const { action, value, at, from, element } = step;
  const isForKeys = !at && !element;
  let front = isForKeys ? (step.into ?? askedOf(context)?.front ?? (await windowInFront(context))) : undefined;
  const meant = front;
  const key = step.key && driverKeys(step.key);
  refusePaste(context, key ?? '', 'computer.type');
  await approveCommands(context, step);
  await approveFormula(context, step);
  await approveWritten(context, { ...step, key });
  if (!commitChecksOn(context)) return meant;
  const { secrets } = context.services;

  let window: number | undefined;
  let pressed: number | undefined;
  let isAnswered = false;
  const target = async (): Promise<Omit<StepFacts, 'action'>> => {
    if (isAnswered) await backToWork(context, front, [window]);
    const windows = await listWindows(context);
    // What stands there is read once more after the person's yes.
    isAnswered = true;
    front ??= windows.find(({ foreground }) => foreground)?.hwnd;
    const readAt = (point?: Point) => readScreenStep(context, { ...step, key, at: point }, windows);
    // What is slid to pay lies where a drag begins, and what is dropped goes to its end.
    const slid = from && (await readAt(from));
    const facts = slid && paymentSight(slid) === 'shown' ? slid : await readAt(at);
    window = facts.window;
    pressed = from ? topmostAt(windows, from)?.hwnd : window;
    return facts;
  };
  const { named } = await approveStep(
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
  if (at) return named ? pressed : undefined;
  const judged = window ?? meant;
  if (meant !== undefined && judged !== meant) throw otherWindowError();
  return judged;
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

/** Before the agent's own words go into a field, by whatever keys. Throws the refusal. */
async function approveWritten(
  context: ToolContext,
  { element, ...step }: Pick<ScreenCommit, 'action' | 'key' | 'value' | 'element'>,
): Promise<void> {
  if (!entersText(step)) return;
  // What is wrong with the field, the step itself says.
  const { field, window } = await fieldOf(context, element).catch((): Written => ({}));
  const { process = 'a program' } = (await listWindows(context)).find(({ hwnd }) => hwnd === window) ?? {};
  if (field && takesPassword(field)) await approvePassword(context, process);
  else if (isBrowser(process)) await approveLink(context, step.value ?? '');
}

/** Programs no longer call it one while they show what stands there. */
function takesPassword({ secret, role, name = '', aid = '' }: UiNode): boolean {
  return secret === true || (role === 'edit' && passwordWords.test(`${name} ${aid}`));
}

interface Written {
  field?: UiNode;
  window?: number;
}

async function fieldOf({ services, signal }: ToolContext, element: ScreenCommit['element']): Promise<Written> {
  const { helper } = services.computer;
  if (!element) {
    const { nodes, hwnd: window } = await helper.call('focused', {}, { signal });
    return { field: nodes[0], window };
  }
  const { nodes } = await helper.call('tree', { hwnd: element.window, ...wholeWindow }, { signal });
  return { field: nodes.find(({ rid }) => rid === element.rid), window: element.window };
}

/** The site that a formula in this text asks, "" where only its cells say which; nothing when none asks any. */
function siteOfFormula(text: string): string | undefined {
  for (const [, sign, body = ''] of text.matchAll(formula)) {
    const [url = ''] = address.exec(body) ?? [];
    // A link is only shown.
    const isReference = sign === '=' && url && !/^\s*HYPERLINK\s*\(/i.test(body);
    if (isReference || fetching.test(body)) return urlHost(url);
  }
  return undefined;
}

/** What goes out with a step although nobody sees it: it is scrolled away, or stands behind another tab. */
async function readOutOfSight({ services, signal }: ToolContext, hwnd: number | undefined): Promise<OutOfSight> {
  const { helper } = services.computer;
  const tree = await helper.call('tree', { hwnd, ...wholeWindow, unseen: true }, { signal }).catch(() => undefined);
  if (!tree) return { unseen: [], isCut: true };
  const unseenCart = pricesOutOfSight(tree.nodes);
  return {
    unseen: fieldsOutOfSight(tree.nodes),
    ...(unseenCart.length > 0 && { unseenCart }),
    ...(tree.truncated && { isCut: true }),
  };
}

function pricesOutOfSight(nodes: readonly UiNode[]): string[] {
  const texts = nodes.filter(({ role, offscreen, name }) => offscreen && name && role !== 'edit');
  return pricedRows(texts.map((node) => readNode(node, nodes)));
}

function fieldsOutOfSight(nodes: readonly UiNode[]): FilledField[] {
  return nodes.flatMap((node) => {
    if (!node.offscreen) return [];
    const { name: label, value } = readNode(node, nodes);
    if (node.role === 'edit') return value && !isInDropDown(nodes, node) ? [{ label, value }] : [];
    const [file] = [node.value, label].map(String).filter((text) => rows.has(node.role) && fileName.test(text));
    return file ? [{ label: 'Files', value: file, file: true as const }] : [];
  });
}

/** What the step would touch, and what its window shows. */
async function readScreenStep(
  context: ToolContext,
  { action, key, value, at, element, confirms }: ScreenCommit,
  windows: readonly WindowRecord[],
): Promise<Omit<StepFacts, 'action'>> {
  const { helper } = context.services.computer;
  const window = element ? windows.find(({ hwnd }) => hwnd === element.window) : windowAt(windows, at);
  const app = window?.process ?? '';
  const where = { where: windowName(window), window: window?.hwnd };
  const keeps = keepsToItself(app);
  if (key && isFileShortcut(key) && !isBrowser(app)) return where;

  const read = async (hwnd?: number) =>
    (await helper.call('tree', { hwnd, ...wholeWindow }, { signal: context.signal }).catch(() => undefined))?.nodes;
  const nodes = await read(element?.window ?? window?.hwnd);
  if (!nodes && element) return { ...where, role: 'button', name: element.name, claimsRole: true };
  if (!nodes) return keeps ? where : { ...where, unread: true };
  const others = window && !keeps ? besides(window, windows) : [];
  const beside = (await Promise.all(others.map(({ hwnd }) => read(hwnd)))).flatMap((one) => (one ? [one] : []));
  const typed = action === 'select' ? undefined : value;
  const about = {
    element,
    at,
    typed,
    careful: isCareful(context),
    keeps,
    showsOthers: showsOthers(app),
    isMail: isMail(app),
  };
  const alone = windowFacts(nodes, about);
  const together = windowFacts(nodes, { ...about, beside });
  // Else whatever changes in another window would take back the person's yes.
  const [pays, paysAlone] = [together, alone].map((one) => paymentSight(one) === 'shown');
  const facts = pays && !paysAlone ? together : alone;
  if (facts.unread && keeps) return where;
  const seller = joined([app || window?.title, isBrowser(app) ? (siteIn(nodes) ?? window?.title) : '']);
  return { ...facts, ...where, seller, ...(confirms && { role: 'button', name: 'confirm', unread: undefined }) };
}

/** The topmost there; without a point, the one in front. */
function windowAt(windows: readonly WindowRecord[], at?: Point): WindowRecord | undefined {
  return at ? topmostAt(windows, at) : windows.find(({ foreground }) => foreground);
}

/** The other windows of a program that may say what a button here pays for. Of a browser, the one that opened it. */
function besides({ hwnd, pid, process, rect }: WindowRecord, windows: readonly WindowRecord[]): WindowRecord[] {
  const [x, y, width, height] = rect ?? [0, 0, 0, 0];
  const middle = { x: x + width / 2, y: y + height / 2 };
  const isBelow = (one: WindowRecord) =>
    one.rect && one.rect[2] * one.rect[3] > width * height && topmostAt([one], middle) !== undefined;
  const others = windows.filter((one) => one.hwnd !== hwnd && one.pid === pid && !one.minimized);
  return others.filter((one) => (isBrowser(process) ? isBelow(one) : !showsOthers(process))).slice(0, mostBeside);
}
