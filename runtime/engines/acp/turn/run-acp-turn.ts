import { stat } from 'node:fs/promises';
import { basename, isAbsolute, sep } from 'node:path';
import { pathToFileURL } from 'node:url';
import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { type ErrorData, errorText } from '../../../../common/errors.ts';
import {
  asNumber,
  asObject,
  asObjects,
  asText,
  isPlainObject,
  type JsonObject,
  trimmed,
} from '../../../../common/json.ts';
import type { TokenUsage } from '../../../../common/models/model-call-error.ts';
import type { GateCapability } from '../../../../common/security/security-settings.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import { notInThisSignIn, refusalByPlan } from '../../../models/http/refused-model.ts';
import { hostOfAddress } from '../../../net/sites.ts';
import type { GateRequest } from '../../../security/gate/gate-request.ts';
import { gateStep } from '../../../security/gate/gate-step.ts';
import { stepFingerprint } from '../../../security/step-fingerprint.ts';
import type { Services } from '../../../services.ts';
import { givenText } from '../../../tools/given-text.ts';
import { commandRefusal } from '../../../tools/shell/command-refusal.ts';
import { emitEvent } from '../../contract/engine-event.ts';
import type { EngineRequest, EngineResult, InputItem } from '../../contract/engine-request.ts';
import { type AcpAgent, type AcpSession, cancelledOutcome } from '../connection/acp-agent.ts';
import type { AcpAgentInfo } from '../connection/acp-connection.ts';
import { acpModelSwitch, offersModel, standsIn } from '../connection/session-config.ts';
import { untilAborted } from '../until-aborted.ts';
import { acpFailure, acpStopResult, type Ending, interrupted } from './endings.ts';
import { askedHubToolName, callCommand, callPaths } from './tool-calls.ts';
import { TurnUpdates } from './turn-updates.ts';

const maxInlineAudio = 20 * mebibyte;
const optionKinds = { allow: ['allow_once', 'allow_always'], deny: ['reject_once', 'reject_always'] };

const capabilities = new Map<unknown, GateCapability>([
  ['execute', 'commands'],
  ['edit', 'write'],
  ['delete', 'write'],
  ['move', 'write'],
  ['read', 'read'],
  ['search', 'read'],
  ['fetch', 'web'],
  // Another mode is one in which the agent asks less.
  ['switch_mode', 'commands'],
]);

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
    const refusal = await untilAborted(switchModel(turn), request.signal);
    if (refusal) return { result: ended({ stop: 'error', error: refusal }) };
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

/** Gives why the model can't answer here. One that another stands in for without a word would pass for it. */
async function switchModel({ agent, session, request }: AcpTurn): Promise<ErrorData | undefined> {
  const { model, effort, signal } = request;
  if (!offersModel(session.config, model)) return notInThisSignIn();
  try {
    for (let count = 0; count < maxSwitches && !signal.aborted; count++) {
      const next = acpModelSwitch(session.id, session.config, model, effort);
      if (!next) return undefined;
      session.config = next.apply(await agent.conn.request(next.method, next.params));
    }
  } catch (error) {
    const refusal = refusalByPlan(errorText(error));
    if (refusal) return refusal;
    emitEvent(request, { type: 'status', note: 'model choice not applied' });
    const stays = standsIn(session.config, model);
    if (stays) emitEvent(request, { type: 'model', model: stays, effort });
  }
  return undefined;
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

type NamedItem = Extract<InputItem, { name: string }>;

export async function acpPromptBlocks(
  context: string,
  input: InputItem[],
  takes: Pick<AcpAgentInfo, 'images' | 'audio'>,
): Promise<JsonObject[]> {
  const items = await Promise.all(
    input.map((item) => {
      if (item.type === 'text') return texts(item.text);
      if (item.type === 'image') return takes.images ? imageBlocks(item) : texts(`[image: ${item.path}]`);
      return item.type === 'audio' && takes.audio ? audioBlocks(item) : fileBlocks(item);
    }),
  );
  const blocks = [...texts(context), ...items.flat()];
  // An agent takes a prompt that begins so for a command of its own, such as one that installs an extension.
  const opening = blocks.map(({ text }) => trimmed(text)).find(Boolean) ?? '';
  if (/^[/$]/.test(opening)) return [...texts('Message:\n'), ...blocks];
  return blocks.length > 0 ? blocks : texts('(continue)');
}

async function imageBlocks({ path, mime }: { path: string; mime: string }): Promise<JsonObject[]> {
  const data = await readFile(path, 'base64').catch(() => {});
  return data ? [{ type: 'image', mimeType: mime, data }] : texts(`[image unavailable: ${basename(path)}]`);
}

async function audioBlocks(item: NamedItem): Promise<JsonObject[]> {
  const { path, name, mime, text } = item;
  try {
    if ((await stat(path)).size > maxInlineAudio) return [link(item), ...texts(text)];
    return [{ type: 'audio', mimeType: mime, data: await readFile(path, 'base64') }, ...texts(text)];
  } catch {
    return [...texts(`[audio unavailable: ${name}]`), ...texts(text)];
  }
}

function fileBlocks(item: NamedItem): JsonObject[] {
  return item.text ? texts(`[file: ${item.name} (${item.mime}) at ${item.path}]\n${item.text}`) : [link(item)];
}

function link({ path, name, mime }: NamedItem): JsonObject {
  return { type: 'resource_link', uri: pathToFileURL(path).href, name, mimeType: mime };
}

function texts(text: string | undefined): JsonObject[] {
  return text ? [{ type: 'text', text }] : [];
}

/** Answers the agent's question whether a call may run. */
async function answerPermission(
  services: Services,
  request: EngineRequest,
  turn: { cwd: string; updates: TurnUpdates },
  params: JsonObject,
): Promise<JsonObject> {
  const options = asObjects(params.options);
  if (request.signal.aborted) return cancelledOutcome;
  const call = turn.updates.described(asObject(params.toolCall));
  const hubTool = askedHubToolName(call, options);
  // The runtime's tools pass the gate in their own pipeline.
  if (hubTool) turn.updates.hubCalls.set(asText(call.toolCallId), hubTool);
  const allowed = hubTool || (await allowsOwnCall(services, request, call, turn.cwd));
  return request.signal.aborted ? cancelledOutcome : acpPermissionOutcome(options, allowed ? 'allow' : 'deny');
}

async function allowsOwnCall(services: Services, request: EngineRequest, call: JsonObject, cwd: string) {
  const { agentId, runId, signal, readOnly, mcp, tools, input } = request;
  const paths = callPaths(call);
  const isAttached = (path: string) => input.some((item) => item.type !== 'text' && item.path === path);
  if (call.kind === 'read' && paths.length > 0 && paths.every(isAttached)) return true;
  // A run that is offered none of the runtime's tools is no agent's turn: nobody could be asked for it.
  if (readOnly || (!mcp && tools.length === 0)) return false;
  const command = callCommand(call);
  if (command && commandRefusal(services, command, { cwd })) return false;
  const step = acpGateRequest(call, cwd);
  return !step || (await gateStep(services.security, { ...step, cwd, agentId, runId, signal })).ok;
}

function acpPermissionOutcome(options: JsonObject[], verdict: keyof typeof optionKinds): JsonObject {
  const [option] = optionKinds[verdict].flatMap((wanted) => options.filter(({ kind }) => kind === wanted));
  return option ? { outcome: { outcome: 'selected', optionId: option.optionId } } : cancelledOutcome;
}

type Step = Omit<GateRequest, 'agentId' | 'runId' | 'path'> & { paths?: string[] };

/** What the gate is asked about a call of the agent's own tools; nothing for one that touches nothing. */
function acpGateRequest(call: JsonObject, cwd: string): Step | undefined {
  const kind = asText(call.kind) || 'other';
  const title = trimmed(call.title);
  const command = [callCommand(call) ?? []].flat().join(' ');
  const isSearch = (tool: string) => kind === 'search' && asText(call.toolCallId).startsWith(tool);
  const searchesWeb = isSearch('google_web_search');
  const capability = command ? 'commands' : searchesWeb ? 'web' : capabilities.get(kind);
  if (!capability) return undefined;

  const isAboutFiles = capability === 'read' || capability === 'write';
  const paths = isAboutFiles ? callPaths(call).map((path) => (isAbsolute(path) ? path : cwd + sep + path)) : [];
  const url = asText(asObject(call.rawInput).url) || /^Fetching content from: (\S+)$/.exec(title)?.[1];
  // Without an input, only title and content tell one step from another.
  const input = isPlainObject(call.rawInput) ? call.rawInput : { title, content: call.content ?? [] };
  return dropUndefined({
    capability,
    paths,
    summary: command ? `Run: ${command}` : title || `${kind} ${paths.join(', ')}`.trim(),
    given: command || (capability === 'read' ? undefined : givenText(input)),
    site: kind === 'fetch' && url ? hostOfAddress(url) : undefined,
    address: kind === 'fetch' ? url || title || 'not known' : undefined,
    series: !command && ['read', 'search', 'edit', 'fetch'].includes(kind),
    web: searchesWeb ? 'search' : undefined,
    isDeep: capability === 'read' && isSearch('') && !isSearch('list_directory') ? true : undefined,
    fingerprint: stepFingerprint(`acp:${kind}`, { ...input, paths }),
  });
}
