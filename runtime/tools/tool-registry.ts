import { attempt } from '../../common/attempt.ts';
import { OstrelError } from '../../common/errors.ts';
import type { JsonSchema } from '../../common/fields/json-schema.ts';
import { isPlainObject } from '../../common/json.ts';
import type { Agent } from '../../common/records/agent.ts';
import { secondMs } from '../../common/time/durations.ts';
import { guarded } from '../../machine/log/log.ts';
import type { EngineCaps } from '../engines/contract/engine.ts';
import { Yes } from '../security/gate/yes.ts';
import type { Services } from '../services.ts';
import { inTurnOf } from '../turns/input/in-turn-of.ts';
import { TurnReader } from '../turns/reader/turn-reader.ts';
import { CallsAtHand } from './calls-at-hand.ts';
import { callAsGuest, type GuestCaller, type GuestRequest, type GuestRights } from './guest-call.ts';
import { isToolAvailable } from './offer/availability.ts';
import { directTools } from './offer/direct-tools.ts';
import { callKey, storedResult } from './pipeline/call-journal.ts';
import { checkArguments } from './pipeline/check-arguments.ts';
import { runPipeline } from './pipeline/run-pipeline.ts';
import { DeviceBackWaker } from './remote/device-back-waker.ts';
import { withArgsInPlace } from './surface/call-through-tool.ts';
import type { ToolCaller, ToolContext } from './tool-context.ts';
import type { Surface, SurfaceWatch, ToolDefinition } from './tool-definition.ts';
import { errorResult, type ToolCallResult, toToolResult } from './tool-result.ts';
import { waitForSchema } from './waits/wait-for.ts';

const toolName = /^[a-z][a-z0-9_.-]{0,63}$/;

const deviceSchema: JsonSchema = {
  type: 'integer',
  minimum: 1,
  description: "A PC's number (legend, devices.list); default the PC I work on.",
};

/** A call is "checking" until the gate lets it through; until then nothing of it has happened. */
export type CallState = 'checking' | 'running' | 'ended';

type CallListener = (call: { agentId: string; runId: string; callId: string }, state: CallState) => void;

/** For the ways of the call and of its answer. */
const answerMarginMs = 30 * secondMs;

const replayWithheld =
  'The earlier result is withheld by this tool’s current output policy. The call was not repeated.';

/** The agents' tools, and the only way to call one. */
export class ToolRegistry {
  readonly backWaker: DeviceBackWaker;
  readonly atHand = new CallsAtHand();
  readonly #tools = new Map<string, ToolDefinition>();
  readonly #running = new Map<string, Promise<ToolCallResult>>();
  readonly #waiting = new Map<ToolContext, AbortController>();
  #guestCalls = 0;

  constructor(
    private readonly services: Services,
    private readonly onCall?: CallListener,
  ) {
    this.backWaker = new DeviceBackWaker(services);
  }

  /** A tool of the same name is replaced. */
  register(tool: ToolDefinition): void {
    const surface = tool.watches?.surface;
    const watching = surface && this.#watching(surface);
    if (watching && watching.name !== tool.name) {
      throw new Error(`Tool ${tool.name}: another tool already watches the ${surface}.`);
    }
    this.#tools.set(tool.name, withAddedArguments(tool));
  }

  unregister(name: string): void {
    this.#tools.delete(name);
  }

  get(name: string): ToolDefinition | undefined {
    return this.#tools.get(name);
  }

  watcher(surface: Surface): SurfaceWatch | undefined {
    return this.#watching(surface)?.watches;
  }

  /** Every tool the agent may call in the mode, in the order of registration. */
  specsFor(agent: Agent, modeKey = agent.mode): ToolDefinition[] {
    const mode = this.services.modes.get(modeKey);
    return [...this.#tools.values()].filter((tool) => isToolAvailable(this.services, tool, mode));
  }

  /** The few of them that a model is shown whole. It reaches the others through `tools.find` and `tools.call`. */
  offerFor(agent: Agent, modeKey = agent.mode, caps: EngineCaps = {}): ToolDefinition[] {
    const isDirect = directTools(this.services, agent.id, this.services.modes.get(modeKey), caps);
    return this.specsFor(agent, modeKey).filter(isDirect);
  }

  /** Never fails. A call id that the run has used before gets the earlier answer, and nothing runs twice. */
  async call(name: string, given: unknown, caller: ToolCaller, callId: string): Promise<ToolCallResult> {
    const args = name === 'tools.call' ? withArgsInPlace(given) : given;
    const { longestCallMs } = caller;
    const answerBy = longestCallMs && performance.now() + longestCallMs - answerMarginMs;
    const reader = new TurnReader(this.services, caller.agent.id, caller.runId);
    const context: ToolContext = { ...caller, services: this.services, callId, answerBy, reader };
    const tool = this.get(name);
    // `tools.call` is no step of its own: the call it carries is checked, gated and journalled in its place.
    const carried = name === 'tools.call' && tool && attempt(() => checkArguments(tool, args).args);
    if (carried && !carried.company && !tool.refusedNow?.(context, carried)) {
      return toToolResult(await tool.run(carried, { ...context, yes: Yes.to(context.agent.id) }));
    }

    const key = callKey(context);
    const earlier = this.#running.get(key) ?? storedResult(this.services, key);
    if (earlier) return attempt(() => tool?.suppressResultReplay?.()) ? errorResult(replayWithheld) : earlier;

    this.#report(context, 'checking');
    const forget = this.atHand.note(context.runId, isPlainObject(args) ? [{ name, args }] : []);
    const onRun = () => this.#report(context, 'running');
    const run = () => runPipeline({ name, tool, args, context, onRun, waiting: () => this.#cuttable(context) });
    const running = inTurnOf(this.services, context.runId, run);
    this.#running.set(key, running);
    try {
      return await running;
    } finally {
      this.#running.delete(key);
      forget();
      this.#waiting.delete(context);
      this.#report(context, 'ended');
    }
  }

  /** For an agent of another company on this PC, or of another PC. */
  async callAsGuest(
    request: GuestRequest,
    caller: GuestCaller,
    signal: AbortSignal,
    rights?: GuestRights,
  ): Promise<ToolCallResult> {
    this.#guestCalls += 1;
    try {
      return await callAsGuest(this.services, request, caller, signal, rights);
    } finally {
      this.#guestCalls -= 1;
    }
  }

  /** How many steps of agents from elsewhere are under way here. */
  get guestCalls(): number {
    return this.#guestCalls;
  }

  /** Ends the run's calls that only wait, and counts them. */
  cutWaits(runId: string): number {
    const waits = [...this.#waiting].filter(([call, cut]) => call.runId === runId && !cut.signal.aborted);
    for (const [, cut] of waits)
      cut.abort(new OstrelError('cancelled', 'Stopped: a live call had something new for me.'));
    return waits.length;
  }

  #cuttable(context: ToolContext): ToolContext {
    const cut = this.#waiting.get(context) ?? new AbortController();
    this.#waiting.set(context, cut);
    return { ...context, signal: AbortSignal.any([context.signal, cut.signal]) };
  }

  #watching(surface: Surface): ToolDefinition | undefined {
    return [...this.#tools.values()].find(({ watches }) => watches?.surface === surface);
  }

  #report({ agent, runId, callId }: ToolContext, state: CallState): void {
    const report = () => this.onCall?.({ agentId: agent.id, runId, callId }, state);
    guarded(this.services.log, 'tool call state not reported', report, { runId });
  }
}

/** The tool as the registry keeps it: checked, and with the arguments that the pipeline reads for it. */
function withAddedArguments(tool: ToolDefinition): ToolDefinition {
  const { name, remote, waitFor, needs, inputSchema } = tool;
  if (!toolName.test(name)) throw new Error(`Invalid tool name: ${name}`);
  if (waitFor && inputSchema.properties?.waitFor) throw new Error(`Tool ${name}: waitFor is added by the registry.`);
  if (waitFor && !needs) throw new Error(`Tool ${name}: a tool with waitFor must declare its needs.`);
  if (!remote && !waitFor) return tool;
  const added = { ...(remote && { device: deviceSchema }), ...(waitFor && { waitFor: waitForSchema }) };
  return { ...tool, inputSchema: { ...inputSchema, properties: { ...inputSchema.properties, ...added } } };
}
