import type { ModelRequest } from '../../fakes/model-server/model-request.ts';
import type { Reply, Responder } from '../../fakes/model-server/steps.ts';
import { speakerOf } from '../splits/splitting-company.ts';
import { testModelServer } from '../support/test-model-server.ts';

/** Ends a turn with nothing left to do. */
export const idle = '\n\n<idle/>';

/**
 * One scripted model that plays the whole team: each agent, and each part of split work, says its own lines in their
 * order. Who has none left is idle.
 */
export async function teamOfModels() {
  const lines: Record<string, (Reply | Responder)[]> = {};
  const model = await testModelServer({
    models: ['claude-sonnet-4-5'],
    respond(request) {
      const next = lines[whoAsks(request)]?.shift() ?? idle;
      return typeof next === 'function' ? next(request) : next;
    },
  });
  return {
    model,
    /** Adds to what one of them will say. "router" says who gets a task. */
    play(who: string, ...more: (Reply | Responder)[]): void {
      (lines[who] ??= []).push(...more);
    },
    /** All that the model was ever told. */
    told: () => model.requests.map(({ raw }) => raw).join('\n'),
  };
}

/** The router's answer: the colleague with that name. */
export function choose(name: string): Responder {
  return ({ input }) => {
    const choice = input.split('\n- ').find((option) => option.startsWith(name));
    const reason = `${name} – it is their work.`;
    return JSON.stringify({ choice, confidence: 0.9, reason, second: { choice: '', reason: '' } });
  };
}

function whoAsks(request: ModelRequest): string {
  const part = speakerOf(request);
  if (part !== 'origin') return part;
  return /^I am a decision function/.test(request.system) ? 'router' : (/^I am (\w+)/m.exec(request.system)?.[1] ?? '');
}
