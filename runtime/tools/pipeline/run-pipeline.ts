import { isAbsolute, join, win32 } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { fsErrorData } from '../../../common/error-data.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { maskStrings } from '../../../common/redaction/mask-strings.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { isThere } from '../../../machine/files/is-there.ts';
import { realPathReadings } from '../../../machine/files/real-path.ts';
import { guarded } from '../../../machine/log/log.ts';
import { blobIdOfPath } from '../../media/blocks/deliverable-paths.ts';
import { letterNeeds, noteLetters } from '../../security/gate/first-letters.ts';
import { hearersOf } from '../../security/gate/hearers.ts';
import { noteMailedLinks, showsOf } from '../../security/gate/known-links.ts';
import { refuseWhatIsOwners } from '../../security/gate/others-steps.ts';
import { withWholeLinks } from '../../security/gate/whole-links.ts';
import { stateOfPath } from '../../security/requests/run-places.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { personName } from '../../visibility/member-names.ts';
import { workStopped } from '../../work-stop/work-stop-switch.ts';
import { missingFileText, runCwd, workspacePath } from '../files/workspace-paths.ts';
import { whyToolUnavailable, worksHere } from '../offer/availability.ts';
import { lackedTools, whyClosed } from '../offer/lacked-tools.ts';
import { callOnOtherPc, otherPcOf } from '../remote/call-on-other-pc.ts';
import { withAgentIds } from '../resolve-members.ts';
import type { ToolContext, ToolRun } from '../tool-context.ts';
import { type Need, rulesOfShown, type ToolDefinition } from '../tool-definition.ts';
import type { ToolEffect } from '../tool-effect.ts';
import { errorResult, resultContentText, type ToolCallResult, toToolResult, withLine } from '../tool-result.ts';
import { waitAfterStep } from '../waits/wait-after-step.ts';
import { readWaitFor, type WaitFor, waitForNeeds } from '../waits/wait-for.ts';
import { CallJournal } from './call-journal.ts';
import { checkArguments, refuseUnheeded } from './check-arguments.ts';
import { takesNoSecrets } from './hidden-arguments.ts';
import { inNames } from './in-names.ts';
import { maskArguments, maskResult } from './masking.ts';
import { outsideStepRefusal } from './outside-step.ts';
import { type Passed, passGate, verdictFor } from './pass-gate.ts';
import { stepNeeds } from './step-needs.ts';
import { unsaidArguments } from './unsaid-arguments.ts';

export const stoppedBeforeCall = 'The turn was stopped; this call did not run.';
const changedBeforeCall = 'What I work on has changed, so this call did not run. I read the change first.';

interface ToolCall {
  name: string;
  tool: ToolDefinition | undefined;
  args: unknown;
  context: ToolContext;
  /** Called once the gate has let the step through. */
  onRun(): void;
  /** The context for a stretch of the call that only waits, which can be cut short without stopping the turn. */
  waiting(): ToolContext;
}

/** The one way of every tool call. However it ends, its result is masked and journalled, and nothing is thrown. */
export async function runPipeline(call: ToolCall): Promise<ToolCallResult> {
  const journal = new CallJournal(call.context, call.name, call.tool);
  const { services } = call.context;
  const found = withLacked(call, await runSteps(call, journal).catch(failureResult));
  guarded(services.log, 'mailed links not noted', () => noteMailedLinks(services, call, found));
  const result = maskResult(call.context, found);
  journal.end(result);
  return result;
}

/** Check, mask, refuse, gate, journal, run, wait. A step refuses by throwing. */
async function runSteps(call: ToolCall, journal: CallJournal): Promise<ToolCallResult> {
  const { name, tool, context } = call;
  const { services } = context;
  // The agent reads its own calls again: of one that is refused, too, it must know what it was to do.
  if (tool && takesNoSecrets(tool) && isPlainObject(call.args)) journal.args = maskArguments(services, tool, call.args);
  if (services.workStop.holds('steps')) refuse(workStopped);
  refuseUnheard(context);
  if (!tool) refuse(`Unknown tool "${cutText(name, 100)}". tools.find finds the tools I have.`);
  refuseIf(whyClosed(tool, context));
  const { args: checked, note: leftOut } = checkArguments(tool, call.args);
  const masked = maskArguments(services, tool, checked);
  // Such a call writes for people: into a to-do, a note, a chat.
  const isForPeople = tool.does === 'adds';
  journal.args = isForPeople ? maskStrings(masked, (text) => withWholeLinks(services, context.runId, text)) : masked;
  const { args: given, device, waitFor } = splitAddedArguments(tool, journal.args);
  refuseUnheeded(tool, given);
  const written = withAgentIds(context, tool.agentArgs ?? [], given);
  // Another PC has another home.
  const args = device === undefined ? withHomePaths(tool, written, services.outside.home) : written;
  const wait = readWaitFor(waitFor, tool, args, context, device !== undefined);
  refuseIf(outsideStepRefusal(tool, args, context));
  if (context.fromPc !== undefined && typeof tool.refusedToGuests === 'function') refuseIf(tool.refusedToGuests(args));

  const ask = async (expected: ToolEffect, at?: string) => {
    const changes = services.turns.changesHeard(context.runId);
    const found = await tool.lookUp?.(args, context);
    // What it touches may have a name by now.
    const effect = found ? describeStep(tool, args, context) : expected;
    const shown = services.personBrowser.withTabNames(context, journal.args ?? args);
    const named = inNames(services, undefined, shown, effect.resource);
    // The turn reads this too, when it is refused.
    const summary = inNames(services, context.runId, args, effect.resource).text(effect.summary);
    const said = effect.given ?? named.secrets(unsaidArguments(tool, named.args, summary));
    await refuseOnceOver(context, changes);
    const given = [found?.given, said].filter(Boolean).join('\n');
    const names = { ...effect.names, ...found?.names };
    const wish = found?.wish ?? effect.wish;
    const whole = { ...effect, ...found, summary, wish: wish && named.text(wish), given, names };
    const letters = await letterNeeds(tool, whole, context);
    const asked: Need[] = whole.asks ? [{ capability: 'message', eachTime: true, about: whole.asks }] : [];
    const passed = await askFirst({ tool, args, effect: whole, wait, at, found: [...letters, ...asked] }, context);
    noteLetters(tool, whole, context);
    await refuseOnceOver(context, changes);
    // The person may have taken the task away while the step waited for their answer.
    if (passed.note) refuseIf(outsideStepRefusal(tool, args, context));
    return passed;
  };
  const pc = otherPcOf(device, context);
  if (pc) {
    context.deviceId = pc.id;
    const effect = describeStep(tool, args, context);
    const passed = await ask(effect, pc.name);
    await journal.start({ ...effect, external: true });
    refuseStopped(context);
    call.onRun();
    return withLine(await callOnOtherPc(pc, name, { ...args, waitFor }, passed, context), leftOut);
  }

  if (!worksHere(services, tool, services.modes.get(context.mode))) refuse(whyToolUnavailable(services, tool));
  refuseIf(tool.refusedNow?.(context, args));
  if (tool.needs.personal && services.security.current().mode !== 'trust')
    refuse(tool.needs.personal(personName(services)));
  const effect = describeStep(tool, args, context);
  const { note, yes, requireSame } = await ask(effect);

  const waitAfter = wait && (await waitAfterStep(wait, tool, args, context));
  await journal.start(effect);
  refuseStopped(context);
  requireSame?.();
  call.onRun();
  const output = await runTool(tool, args, Object.assign(tool.waits ? call.waiting() : context, { yes }));
  return [await waitAfter?.(output, call.waiting()), leftOut, note].reduce(withLine, output);
}

/** Another PC or company has said it of its own tools, and what strangers wrote sends nobody anywhere. */
function withLacked({ name, tool, args, context }: ToolCall, result: ToolCallResult): ToolCallResult {
  if (context.deviceId || name === 'tools.call') return result;
  const { byOutsiders, letters } = rulesOfShown(tool ? showsOf(tool, asObject(args)) : 'theirs');
  if (!result.isError && (byOutsiders || letters)) return result;
  return withLine(result, lackedTools(resultContentText(result), context, name));
}

function splitAddedArguments({ remote, waitFor }: ToolDefinition, given: JsonObject) {
  const args = { ...given };
  if (remote) delete args.device;
  if (waitFor) delete args.waitFor;
  return { args, device: remote ? given.device : undefined, waitFor: waitFor ? given.waitFor : undefined };
}

function describeStep(tool: ToolDefinition, args: JsonObject, context: ToolContext): ToolEffect {
  try {
    return tool.describe(args, context);
  } catch (error) {
    throwBadRequest(`Invalid arguments for ${tool.name}: ${errorText(error)}`);
  }
}

async function runTool(tool: ToolDefinition, args: JsonObject, context: ToolRun): Promise<ToolCallResult> {
  const { signal } = context;
  try {
    return toToolResult(await tool.run(args, context));
  } catch (error) {
    return signal.aborted ? { ...failureResult(signal.reason), effect: { status: 'unknown' } } : failureResult(error);
  }
}

function failureResult(error: unknown): ToolCallResult {
  const result = errorResult(fsErrorData(error)?.message ?? errorText(error));
  const isUnknown = error instanceof OstrelError && (error.code === 'unknown_effect' || error.code === 'timeout');
  return isUnknown ? { ...result, effect: { status: 'unknown' } } : result;
}

/** The turn may have lost the agent or the order meanwhile. `changes`: what it had heard of as the call came. */
async function refuseOnceOver(context: ToolContext, changes: number): Promise<void> {
  const { services, runId } = context;
  if (!(await services.turns.mayStep(runId))) refuse(stoppedBeforeCall);
  refuseStopped(context);
  refuseUnheard(context);
  if (services.turns.changesHeard(runId) !== changes) refuse(changedBeforeCall);
}

function refuseStopped({ signal }: ToolContext): void {
  if (signal.aborted) refuse(stoppedBeforeCall);
}

/** The model asked for the step before it could know. */
function refuseUnheard({ services, runId }: ToolContext): void {
  const news = services.turns.takeFirst(runId);
  if (news) refuse(`${changedBeforeCall}\n${news}`);
}

function refuseIf(text: string | undefined): void {
  if (text) refuse(text);
}

function refuse(text: string): never {
  throw new OstrelError('forbidden', text);
}

/** People write "~/Documents", and agents repeat it. Else a file would go into a folder of that name in the workspace. */
function withHomePaths({ needs }: ToolDefinition, args: JsonObject, home: string): JsonObject {
  const whole = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(whole);
    return typeof value === 'string' && /^~(?=$|[\\/])/.test(value) ? join(home, value.slice(1)) : value;
  };
  const names = (needs.files ?? []).filter((name) => name in args);
  return { ...args, ...Object.fromEntries(names.map((name) => [name, whole(args[name])])) };
}

interface Step {
  tool: ToolDefinition;
  args: JsonObject;
  effect: ToolEffect;
  wait?: WaitFor;
  /** The other PC where it will run. */
  at?: string;
  /** What only a look outside could tell. */
  found?: readonly Need[];
}

interface Allowed extends Passed {
  /** Right before the step: throws when what it names is not what was allowed any more. */
  requireSame?(): void;
}

/** This PC's gate decides about every step that begins here, wherever it runs. Throws the refusal. */
async function askFirst({ tool, args, effect, wait, at, found = [] }: Step, context: ToolContext): Promise<Allowed> {
  const { name, needs, reasonArg = '' } = tool;
  const { [reasonArg]: _, ...asked } = args;
  const series = typeof needs.series === 'function' ? needs.series(args, context) : needs.series;
  // A part's worktree is on this PC alone.
  const ofStep = stepNeeds(tool, args, effect, at ? { ...context, split: undefined } : context);
  refuseWhatIsOwners(tool, args, ofStep, context);
  if (!at) {
    if (!needs.ofApp) requireFiles(ofStep, context);
    const needsHere = [...(context.alsoNeeds ?? []), ...ofStep, ...waitForNeeds(wait, tool), ...found];
    const files = namedFiles(tool, args, needsHere, context);
    const hearers = hearersOf(tool, args, context);
    const names = { ...effect.names, ...(files.length > 0 && { files }), ...(hearers && { hearers }) };
    const runs = needs.runs?.(args, context);
    const cwd = needs.runs && runCwd(context, asText(args.cwd));
    const step = { name, args: asked, series, runs, cwd, effect: { ...effect, names } };
    const passed = await passGate(step, needsHere, context);
    const now = () => ({
      files: namedFiles(tool, args, needsHere, context),
      ...(hearers && { hearers: hearersOf(tool, args, context) }),
    });
    return { ...passed, requireSame: () => passed.yes.require(now()) };
  }
  const step = {
    name: `${name} on ${at}`,
    args: asked,
    series,
    effect: { ...effect, summary: `On ${at}: ${effect.summary}`, wish: effect.wish && `${effect.wish} on ${at}` },
  };
  const needsThere = [...ofStep, ...waitForNeeds(wait, tool), ...found].map((need) => ({
    ...need,
    path: need.path && pathThere(need.path),
    elsewhere: at,
  }));
  return passGate(step, needsThere, context);
}

/** A Windows path is no relative one on a PC with another system, where it would pass for a place in the workspace. */
function pathThere(path: string): string {
  return win32.isAbsolute(path) && !isAbsolute(path) ? `/${path.replaceAll('\\', '/')}` : path;
}

/**
 * Where the files and folders really lie that a step names, and which state a file is in that it hands over or runs. The
 * person's yes is for these: until the step is taken, a link may lead elsewhere, and a file hold something else.
 */
function namedFiles(tool: ToolDefinition, args: JsonObject, needs: readonly Need[], context: ToolContext) {
  const { workspace } = context.services.paths;
  const isLook = tool.category === 'read' || tool.category === 'think';
  const placesOf = (path: string) => realPathReadings(path, workspace);
  const named = needs.flatMap(({ path, capability }) =>
    path === undefined
      ? []
      : placesOf(path).map((real) => (capability === 'read' && !isLook ? stateOfPath(real) : real)),
  );
  const run = tool.needs.runs?.(args, context) ?? [];
  const whole = [...run, ...needs.flatMap(({ hands = [] }) => hands)];
  return [...new Set([...named, ...whole.flatMap(placesOf).map(stateOfPath)])].sort();
}

/**
 * Nobody is asked about a step that reads what is not there. Others are not told which files there are, and where an app or
 * another company looks for its files, only they know.
 */
function requireFiles(asked: readonly Need[], context: ToolContext): void {
  const { services, runId, deviceId } = context;
  const isAsked = asked.some((need) => verdictFor(context, need) !== 'open');
  if (!isAsked || deviceId || colleagueView(services, runId)) return;
  for (const { capability, path: written, elsewhere } of asked) {
    if (capability !== 'read' || !written || elsewhere) continue;
    const path = workspacePath(context, written);
    if (attempt(() => isThere(path)) === false && !blobIdOfPath(services.paths, path)) {
      throw new OstrelError('not_found', missingFileText(context, written, path));
    }
  }
}
