import { randomUUID } from 'node:crypto';
import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { type ErrorData, errorText } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import { untrustedSessionText } from '../../cli/native-sessions/native-session-seal.ts';
import { engineErrors, rebuiltFailure } from '../../contract/engine-errors.ts';
import type { EngineRequest, EngineResult, InputItem } from '../../contract/engine-request.ts';
import { hasTraceCalls, traceAsText } from '../../shared/tool-calls.ts';
import { notInstalledText } from '../claude-cli.ts';
import { cliModelName } from '../command-line.ts';
import type { ClaudeState } from '../engine-state.ts';
import { textBlock } from '../input-lines.ts';
import type { ClaudeSessions } from '../sessions/claude-sessions.ts';
import { nextRef, sessionIdOf } from '../sessions/session-ref.ts';
import { sizeOf } from '../sessions/transcript-files.ts';
import {
  accountFailure,
  type Ending,
  failedWith,
  interrupted,
  plainEnding,
  stoppedUnexpectedly,
  turnOutput,
} from '../stream/turn-ending.ts';
import { declined } from '../stream/turn-state.ts';
import { TempFiles } from '../temp-files.ts';
import type { TurnOutcome } from './live-turn.ts';
import { turnContent } from './turn-content.ts';
import { isToolTurn, turnLaunch } from './turn-launch.ts';

/** A normal turn: one process, which resumes the request's session or begins one. */
export async function runTurn(state: ClaudeState, asked: EngineRequest): Promise<EngineResult> {
  const { options, sessions } = state;
  const { account, signal } = asked;
  const program = await options.finder.find('claude');
  const given = await besideLeft(sessions, asked);
  const refusal = await sessionRefusal(sessions, given);
  if (refusal || !program) return { text: '', ...failedWith(refusal ?? engineErrors.unavailable(notInstalledText)) };
  await state.purging.get(account.id);

  const source = given.session && sessions.forks.target(given.session.ref).resume;
  const costBeforeUsd = source ? await sessions.transcripts.costSoFar(account, source) : undefined;
  const { request, ref, traceAsText } = await withTrace(sessions, given);
  const newId = randomUUID();
  const before = ref ? await sessions.transcripts.before(ref) : { rebuilt: false };
  const files = new TempFiles(options.promptsDir, `claude-${request.runId}-${randomUUID().slice(0, 8)}`);
  const isKept = isToolTurn(request) || !!ref;
  let outcome: TurnOutcome | undefined;
  try {
    const session = ref ? sessions.forks.target(ref) : newId;
    const ready = await turnLaunch(state, request, { program, session, files }).catch(() => undefined);
    const content = [...leftCommandsText(sessions, asked), ...(await turnContent(request))];
    if (signal.aborted) return { text: '', ...interrupted };
    request.beforeDispatch?.();
    if (isKept) sessions.trust.opened(account, ref ?? newId);
    const plan = { content, isNewSession: isKept && !ref, permissions: ready?.permissions };
    outcome = ready && (await attempt(() => state.turns.attempt(ready.launch, request, plan)));
  } finally {
    await files.remove();
  }
  if (!outcome) return { text: '', ...stoppedUnexpectedly };

  const { parser, broken, started } = outcome;
  const { sessionId, version, done, isError, contextWindows, compacted } = parser.state;
  if (ref) sessions.forks.settle(ref, sessionId, done && !broken && !isError);
  sessions.transcripts.remember(version);
  if (isToolTurn(request)) void state.ceiling.learn(version);
  state.rememberWindows(account, contextWindows);

  const grew = !!ref && before.grownFrom !== undefined && ((await sizeOf(ref)) ?? 0) > before.grownFrom;
  const next = nextRef(ref, sessionId ?? (ref ? sessionIdOf(ref) : newId), { ok: done && !broken && !isError, grew });
  if (started && isKept) sessions.ran(request, next, version, outcome);
  const isCut = signal.aborted && !outcome.answered;
  const ending = isCut ? interrupted : turnEnding(outcome, !!ref, before.rebuilt, options.clock.now());
  const isLost = ending.error?.details?.rebase || ending.error?.details?.declined;
  if (isLost) sessions.folders.delete(next);
  return dropUndefined({
    ...turnOutput(parser, request),
    ...ending,
    session: isLost ? undefined : { ref: next, generation: request.session?.generation ?? 1 },
    contextWindow: parser.contextWindow(cliModelName(outcome.model)),
    compacted: compacted || undefined,
    traceAsText,
    costBeforeUsd,
    left: outcome.left,
  });
}

/** While the session's last process stays for a command, and may write, the turn goes on in a copy. */
async function besideLeft(sessions: ClaudeSessions, request: EngineRequest): Promise<EngineRequest> {
  const { session } = request;
  if (!session || !sessions.leftOn(session.ref)) return request;
  const fork = await sessions.fork({ ...request, parentRef: session.ref }).catch(() => undefined);
  return fork ? { ...request, session: { ...session, ref: fork.ref } } : request;
}

/** Claude Code takes the commands of another process for ended, and says so to the model. */
function leftCommandsText(sessions: ClaudeSessions, { agentId }: EngineRequest): JsonObject[] {
  const names = sessions.leftBy(agentId);
  if (names.length === 0) return [];
  const list = names.map((name) => `"${name}"`).join(', ');
  return [textBlock(`Still running in the background since an earlier turn, whatever a notification says: ${list}.`)];
}

async function sessionRefusal(sessions: ClaudeSessions, { session, account, cwd }: EngineRequest) {
  if (!session) return undefined;
  // It could not be copied, and its process may stay for days.
  if (sessions.leftOn(session.ref)) return sessionConflict('The session is held by a command that runs on.');
  await sessions.closed(session.ref);
  if (!(await sessions.trust.trusted(account, session.ref))) return sessionConflict(untrustedSessionText);
  return samePath(sessions.folders.get(session.ref) ?? cwd, cwd) ? undefined : engineErrors.folder('Claude Code');
}

/** The trace goes into the session's transcript, and where it cannot, before the input. */
async function withTrace({ forks, transcripts }: ClaudeSessions, request: EngineRequest) {
  const { trace } = request;
  const ref = request.session?.ref;
  if (!hasTraceCalls(trace)) return { request, ref };
  try {
    if (ref && forks.target(ref).fork) throw new Error('a forked session has no transcript yet');
    return { request, ref: await transcripts.injectTrace(request, ref) };
  } catch (error) {
    const input: InputItem[] = [traceAsText(trace.calls), ...request.input];
    return { request: { ...request, input }, ref, traceAsText: firstChars(errorText(error), 200) || 'refused' };
  }
}

function turnEnding(outcome: TurnOutcome, resumed: boolean, rebuilt: boolean, now: number): Ending {
  const { parser, started, broken, withoutTools } = outcome;
  const { state } = parser;
  const refused = accountFailure(state, now);
  if (refused) return refused;
  if (withoutTools) {
    const message = 'Claude Code could not reach the tools of Tamsel.';
    return failedWith({ ...engineErrors.unavailable(message), details: { local: true } });
  }
  if (!started && !broken) {
    // Why is not known, and what it was started with may be the cause: that says nothing about the account.
    const message =
      'Claude Code ended before it began the turn. If Retry does not help, check it in Settings › Models.';
    return failedWith({ ...engineErrors.unavailable(message), details: { local: true } });
  }
  if (!state.done || broken || outcome.cutShort) return stoppedUnexpectedly;
  if (resumed && /no conversation found|session.*not found/i.test(state.errorText ?? '')) {
    return failedWith(
      sessionConflict('Claude Code could not resume this session.', rebuilt ? { rebuild: 'failed' } : {}),
    );
  }
  if (declined(state)) {
    const message = 'This model declined the conversation (its safeguards); another model takes it.';
    return failedWith({ ...engineErrors.unavailable(message), details: { local: true, declined: true } });
  }
  const ending = plainEnding(state);
  return rebuilt ? { error: rebuiltFailure({ text: '', ...ending }).error, stop: ending.stop } : ending;
}

function sessionConflict(message: string, more?: JsonObject): ErrorData {
  return { code: 'conflict', message, details: { rebase: true, ...more } };
}
