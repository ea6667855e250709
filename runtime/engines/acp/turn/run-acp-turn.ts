import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asNumber, asObject } from '../../../../common/json.ts';
import type { TokenUsage } from '../../../../common/models/model-call-error.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import type { Services } from '../../../services.ts';
import { emitEvent } from '../../contract/engine-event.ts';
import type { EngineRequest, EngineResult } from '../../contract/engine-request.ts';
import type { AcpAgent, AcpSession } from '../connection/acp-agent.ts';
import { acpModelSwitch } from '../connection/session-config.ts';
import { untilAborted } from '../until-aborted.ts';
import type { Ending } from './endings.ts';
import { acpFailure, acpStopResult, interrupted } from './endings.ts';
import { answerPermission } from './permissions.ts';
import { acpPromptBlocks } from './prompt-blocks.ts';
import { TurnUpdates } from './turn-updates.ts';

interface AcpTurn {
  agent: AcpAgent;
  session: AcpSession;
  request: EngineRequest;
  /** What stands before the input. */
  context: string;
  cancelGraceMs: number;
}

const maxSwitches = 3;

/** One prompt on a session. `mayGoOn`: the turn was stopped, and the agent or a command of its own may still be at work. */
export async function runAcpTurn(
  services: Services,
  turn: AcpTurn,
): Promise<{ result: EngineResult; mayGoOn?: boolean }> {
  const { agent, session, request, context } = turn;
  const updates = new TurnUpdates((event) => emitEvent(request, event), request.mask);
  const ended = (ending: Ending & Pick<EngineResult, 'usage'>): EngineResult => ({
    ...updates.result,
    // A new session whose first prompt came to nothing may lack its instructions, so it is not continued.
    ...((request.session || ending.stop === 'done' || updates.hasActed) && {
      session: { ref: session.id, generation: request.session?.generation ?? 1 },
    }),
    ...ending,
    ...(request.signal.aborted && interrupted),
    ...(request.signal.aborted && agent.launch.forgetsStopped && !updates.hasActed && { unread: true }),
  });
  const over = new AbortController();
  // A question that outlives its turn must not wait for the person any longer.
  const asking = { ...request, signal: AbortSignal.any([request.signal, over.signal]) };
  const endTurn = agent.beginTurn(session, {
    update: (update) => updates.take(update),
    permission: (params) => answerPermission(services, asking, { cwd: session.cwd, updates }, params),
  });
  try {
    await untilAborted(switchModel(turn), request.signal);
    const prompt = await acpPromptBlocks(context, request.input, agent.info);
    if (request.signal.aborted) return { result: ended(interrupted) };
    request.beforeDispatch?.();
    const outcome = await sendPrompt(turn, prompt);
    if (!outcome) return { result: ended(interrupted), mayGoOn: true };
    const mayGoOn = request.signal.aborted && updates.ranCommand;
    if ('error' in outcome) {
      const continued = request.session !== undefined;
      return { result: ended(acpFailure(outcome.error, agent.launch.name, continued, services.clock.now())), mayGoOn };
    }
    const usage = usageOf(outcome.answer);
    if (usage) emitEvent(request, dropUndefined({ type: 'usage', ...usage, contextTokens: updates.contextTokens }));
    return { result: ended({ ...acpStopResult(outcome.answer.stopReason), ...(usage && { usage }) }), mayGoOn };
  } finally {
    endTurn();
    over.abort();
  }
}

async function switchModel({ agent, session, request }: AcpTurn): Promise<void> {
  try {
    for (let count = 0; count < maxSwitches && !request.signal.aborted; count++) {
      const next = acpModelSwitch(session.id, session.config, request.model, request.effort);
      if (!next) return;
      session.config = next.apply(await agent.conn.request(next.method, next.params));
    }
  } catch {
    emitEvent(request, { type: 'status', note: 'model choice not applied' });
  }
}

/** A prompt has no time limit. After an abort the agent has its grace to answer; without an answer this gives nothing. */
async function sendPrompt({ agent: { conn }, session, request, cancelGraceMs }: AcpTurn, prompt: JsonObject[]) {
  const sessionId = session.id;
  const answered = conn.request('session/prompt', { sessionId, prompt }, 0).then(
    (answer) => ({ answer: asObject(answer) }),
    (error: unknown) => ({ error }),
  );
  const outcome = await untilAborted(answered, request.signal);
  if (outcome) return outcome;
  attempt(() => conn.notify('session/cancel', { sessionId }));
  return (await waitAtMost(cancelGraceMs, answered)) ? answered : undefined;
}

function usageOf(answer: JsonObject): TokenUsage | undefined {
  const usage = asObject(answer.usage ?? asObject(answer._meta).usage);
  const count = (name: string) => Math.max(0, asNumber(usage[name]) ?? 0);
  const [inputTokens, outputTokens] = [count('inputTokens'), count('outputTokens') + count('thoughtTokens')];
  return inputTokens + outputTokens > 0 ? { inputTokens, outputTokens } : undefined;
}
