import type { Engine } from '../../engines/contract/engine.ts';
import type { EngineEvent } from '../../engines/contract/engine-event.ts';
import type { EngineRequest, EngineResult, InputItem } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import { toolOffer } from '../../tools/offer/tool-offer.ts';
import { attemptPrompt } from '../input/attempt-prompt.ts';
import type { Turn } from '../run/turn.ts';

/** One attempt's place in the agent's ongoing context. */
export interface AttemptSession {
  /** The prompt, the tools and the input, with as much of the history as this engine has to be given. */
  request: Pick<EngineRequest, 'system' | 'tools' | 'input' | 'session' | 'trace'>;
  /** The tools to serve over MCP. */
  hub: string[];
  /** Hears every event of the engine, after the journal. */
  onEvent(event: EngineEvent): void;
  /**
   * Keeps what the attempt leaves, however it ended. Gives the result with the cost of this attempt alone, where the
   * engine reports the session's running sum. `again` asks for one more attempt on the same route.
   */
  close(result: EngineResult, toolCalls: number): { result: EngineResult; again?: boolean };
}

/** `input` is what is new in this turn. Nothing is kept between turns yet. */
export async function openSession(
  services: Services,
  turn: Turn,
  engine: Engine,
  input: InputItem[],
): Promise<AttemptSession> {
  const { agent } = turn.work;
  const offer = toolOffer(services, { agent, mode: agent.mode }, engine.caps);
  const { stable, volatile } = attemptPrompt(services, turn);
  return {
    request: { system: { stable, volatile }, tools: offer.native, input },
    hub: offer.hub,
    onEvent: () => {},
    close: (result) => ({ result }),
  };
}
