import type { JsonObject } from '../../../common/json.ts';
import type { StructuredRequest } from '../../models/helper-calls/structured-runner.ts';
import type { Services } from '../../services.ts';
import { rememberingCompany } from '../memory.test-support.ts';
import { fromMyMemorySection } from './hints.ts';
import type { BeforeTurnInput } from './look/wake-text.ts';
import { Subconscious } from './subconscious.ts';

type Played = JsonObject | string | ((request: StructuredRequest) => Promise<JsonObject>);

/** Gives the services a companion whose model the test plays. An answer that nobody queued is `{}`. */
export function playCompanion(services: Services) {
  const asked: StructuredRequest[] = [];
  const queue: Played[] = [];
  services.subconscious = new Subconscious(services, {
    async runner(request) {
      asked.push(request);
      const next = queue.shift() ?? {};
      const answer = typeof next === 'function' ? await next(request) : next;
      return {
        by: 'test:small',
        ...(typeof answer === 'string' ? { text: answer } : { text: '', structured: answer }),
      };
    },
  });
  return {
    subconscious: services.subconscious,
    asked,
    answer: (...answers: Played[]) => void queue.push(...answers),
    /** The newest line, without those that are replayed before it. */
    line: () => asked.at(-1)?.prompt.replace(/^.*\n(?=— [^\n]* —\n)/s, '') ?? '',
  };
}

/** The number under which a prompt shows the entry of that title. */
export function numberOf(prompt: string, title: string): number {
  return Number(new RegExp(`#(\\d+) (?:\\w+: )?${title}`).exec(prompt)?.[1]);
}

/** The number under which a prompt shows the newest line with these words. */
export function lineOf(prompt: string, words: string): number {
  const line = prompt.split('\n').findLast((text) => /^\[\d+\]/.test(text) && text.includes(words));
  return Number(/\d+/.exec(line ?? '')?.[0]);
}

export function pointAt(title: string, line: string, more: JsonObject = {}) {
  return async ({ prompt }: StructuredRequest) => ({ hints: [{ n: numberOf(prompt, title), line }], ...more });
}

/** Dana's company, in which Mara's companion is played, and a chat of the two. */
export async function companionCompany() {
  const company = await rememberingCompany();
  const { services, mara } = company;
  const played = playCompanion(services);
  const chatId = company.chat([mara]);
  const agent = services.agents.require(mara);
  return {
    ...company,
    ...played,
    chatId,
    agent,
    /** Dana says it, and the companion looks before Mara's turn. */
    turn(said: string, more: Partial<BeforeTurnInput> = {}) {
      company.say(chatId, said);
      return played.subconscious.beforeTurn({ agent, thread: 'main', conversationId: chatId, said, woke: '', ...more });
    },
    pointers: () => fromMyMemorySection(services, mara, 'main'),
  };
}
