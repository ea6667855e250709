import { vi } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { ModelCallError } from '../../../common/models/model-call-error.ts';
import { dayMs, hourMs, secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import type { ApiConversation } from '../../engines/api/api-conversation.ts';
import { ToolLoop } from '../../engines/api/tool-loop.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';
import type { EngineRequest } from '../../engines/contract/engine-request.ts';
import { toolResultText, wireToolName } from '../../engines/shared/tool-calls.ts';
import { MorningPass } from '../../tasks/watch/morning-pass.ts';

/** On a busy machine, hundreds of turns take more than a test's usual time. */
vi.setConfig({ testTimeout: 240 * secondMs });

/** What a scripted model does in one turn: it calls tools, reads what each gives, and answers. */
export type Mind = (turn: PlayedTurn) => Generator<[tool: string, args: JsonObject], string, string>;

interface PlayedTurn {
  /** What is new in its input. */
  text: string;
  /** How many turns the agent has had before. */
  nth: number;
  /** Since the play began. */
  hours: number;
}

type Company = Awaited<ReturnType<typeof testTurns>>;

const thinkingMs = 5 * secondMs;

/** More than any job has a cause for while the clock stands still. */
const maxAtOnce = 3000;

/**
 * A company whose agents think with these minds, by name, in the real loop of tool calls. `play` lets the days go by, from one
 * due moment to the next, until all is quiet for good, and says how often a model was asked.
 */
export async function companyOfMinds(minds: Readonly<Record<string, Mind>>, fails?: (request: number) => boolean) {
  const turns: Record<string, number> = {};
  let requests = 0;
  const run = (request: EngineRequest) => {
    const { name = '' } = company.services.agents.get(request.agentId) ?? {};
    const { clock } = company.services;
    const nth = turns[name] ?? 0;
    turns[name] = nth + 1;
    const text = request.input.map((item) => ('text' in item ? item.text : '')).join('\n');
    const acts = minds[name]?.({ text, nth, hours: (clock.now() - began) / hourMs });
    let heard = '';
    const conversation: ApiConversation = {
      async step() {
        requests++;
        clock.advance(thinkingMs);
        // A job without end ends here, and its row fails.
        if (requests > maxAtOnce || fails?.(requests))
          throw new ModelCallError(engineErrors.failed('The model request failed (HTTP 500).'));
        const act = acts?.next(heard) ?? { done: true, value: '<idle/>' };
        if (act.done) return { text: act.value, calls: [], done: true };
        const [tool, args] = act.value;
        return { text: '', calls: [{ id: `c${requests}`, name: wireToolName(tool), args }], done: false };
      },
      addResults: (results) => (heard = results.map(({ output }) => toolResultText(output)).join('\n')),
      addUserText: () => {},
      injectTrace: () => {},
    };
    const callTool: EngineRequest['callTool'] = (name, args, callId) => {
      // It sleeps by the played clock.
      const [, seconds = '0', command = args.command] = /^sleep (\d+); (.*)$/.exec(String(args.command)) ?? [];
      clock.advance(Number(seconds) * secondMs);
      return request.callTool(name, name === 'shell.exec' ? { ...args, command } : args, callId);
    };
    return new ToolLoop({ ...request, callTool }, undefined).run(async () => conversation);
  };
  const company: Company = await testTurns({ engine: { caps: { dynamicTools: true }, run } });
  const { services, heard, pass } = company;
  const began = services.clock.now();
  const morning = new MorningPass(services, unrefTimers);
  const notices = heard('notify');
  const quiet = async () => {
    do await settled();
    while (services.turns.activity().length > 0);
  };
  return {
    ...company,
    notices,
    requests: () => requests,
    async play(days: number, isOver: () => boolean = () => false): Promise<number> {
      const before = requests;
      const end = services.clock.now() + days * dayMs;
      for (await quiet(); services.clock.now() < end && !isOver(); await quiet()) {
        const now = services.clock.now();
        const planned = services.scheduler.list({ active: true }).flatMap(({ nextAt }) => nextAt ?? []);
        const next = Math.min(...planned, services.wakes.nextDueAfter(now) ?? Infinity, now + 3 * hourMs);
        await pass(Math.max(next - now, secondMs));
        morning.run();
      }
      return requests - before;
    },
  };
}
