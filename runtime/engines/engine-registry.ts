import { OstrelError } from '../../common/errors.ts';
import type { Engine, EngineId } from './contract/engine.ts';
import { redactingEngine, type Surroundings } from './redacting-engine.ts';

type Factories = Partial<Record<EngineId, () => Engine>>;

/** Builds each engine when it is first asked for, behind the masker. */
export class EngineRegistry {
  readonly #factories: Map<string, () => Engine>;
  readonly #built = new Map<string, Engine>();

  constructor(
    factories: Factories,
    private readonly around?: Surroundings,
  ) {
    this.#factories = new Map(Object.entries(factories));
  }

  has(id: string): boolean {
    return this.#factories.has(id);
  }

  get(id: string): Engine {
    const built = this.#built.get(id);
    if (built) return built;
    const factory = this.#factories.get(id);
    if (!factory) throw new OstrelError('unavailable', 'This engine is not available.', { details: { engine: id } });
    const engine = this.around ? redactingEngine(factory(), this.around) : factory();
    this.#built.set(id, engine);
    return engine;
  }

  all(): Engine[] {
    return [...this.#factories.keys()].map((id) => this.get(id));
  }

  async dispose(): Promise<void> {
    const engines = [...this.#built.values()];
    this.#built.clear();
    await Promise.allSettled(engines.map(async (engine) => engine.dispose()));
  }
}
