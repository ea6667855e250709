import { OstrelError } from '../../../common/errors.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { AccountCheck, Engine, ListedModel } from '../contract/engine.ts';
import type { EngineRequest, EngineResult, SessionRef } from '../contract/engine-request.ts';
import type { ForkRequest } from '../contract/session-requests.ts';
import { FakeTurn } from './fake-turn.ts';
import { ReceivedLines } from './received-lines.ts';

const fakeModel: ListedModel = {
  model: 'fake-1',
  name: 'Fake model',
  efforts: ['none', 'low', 'medium', 'high'],
  defaultEffort: 'medium',
};

const modelName = /^[a-zA-Z0-9][a-zA-Z0-9._:/-]{0,119}$/;
const maxModels = 20;
const maxKeptRequests = 500;

/**
 * Answers without a model, for tests and demonstrations. `OSTREL_FAKE_MODELS` names the models it lists;
 * `OSTREL_FAKE_PACE_MS` makes it pause after each tool call and each piece of text, as a model would.
 */
export class FakeEngine implements Engine {
  readonly id = 'fake';
  /** Nothing is kept outside of the runtime. */
  readonly deleteSession = undefined;
  readonly caps = { sessions: true, dynamicTools: true, rebase: true, structured: true, fork: true };
  /** The latest requests, for tests to read. */
  readonly turns: EngineRequest[] = [];
  readonly forks: ForkRequest[] = [];
  readonly #received = new ReceivedLines();
  readonly #running = new Map<string, FakeTurn>();
  #sessions = 0;

  constructor(
    /** Answers every run in the engine's place. */
    private readonly script?: (request: EngineRequest) => EngineResult | Promise<EngineResult>,
    private readonly env: Environment = {},
  ) {}

  async listModels(): Promise<ListedModel[]> {
    const names = (this.env.OSTREL_FAKE_MODELS ?? '').split(',').map((name) => name.trim());
    const models = [...new Set(names.filter((name) => modelName.test(name)))]
      .slice(0, maxModels)
      .map((model) => (model === fakeModel.model ? fakeModel : { model, name: model, efforts: [] }));
    return models.length > 0 ? models : [fakeModel];
  }

  async checkAccount(): Promise<AccountCheck> {
    return { state: 'ok', plan: 'test' };
  }

  async run(request: EngineRequest): Promise<EngineResult> {
    if (this.turns.push(request) > maxKeptRequests) this.turns.shift();
    if (this.script) return this.script(request);

    const session = request.session ?? { ref: `fake-session-${++this.#sessions}`, generation: 1 };
    const key = `${request.agentId}\n${session.ref}`;
    const input = request.input.flatMap((item) => (item.type === 'text' ? item.text : [])).join('\n');
    const fresh = this.#received.fresh(key, input);
    const turn = new FakeTurn(request, Number(this.env.OSTREL_FAKE_PACE_MS) || 0);
    this.#running.set(request.runId, turn);
    try {
      const result = await turn.play(input, fresh.text);
      const stoppedForGood = result.stop === 'interrupted' && !willBeTakenUp(request.signal);
      if (stoppedForGood || (result.stop === 'done' && fresh.held)) this.#received.add(key, fresh.text);
      else if (result.stop === 'done') this.#received.forget(key);
      return { ...result, session };
    } finally {
      this.#running.delete(request.runId);
    }
  }

  async steer(runId: string, text: string): Promise<boolean> {
    return this.#running.get(runId)?.steer(text) ?? false;
  }

  async fork(request: ForkRequest): Promise<SessionRef> {
    return { ref: `fake-fork-${this.forks.push(request)}`, generation: 1 };
  }

  async dispose(): Promise<void> {}
}

function willBeTakenUp({ reason }: AbortSignal): boolean {
  const stopKind = reason instanceof OstrelError ? reason.details?.stopKind : undefined;
  return stopKind === 'urgent' || stopKind === 'shutdown';
}
