import { expect, test } from 'vitest';
import type { JsonObject } from '../../common/json.ts';
import type { toolsOf } from '../../tests/support/call-tool.ts';
import { addColleague } from '../../tests/support/colleague.ts';
import { settled } from '../../tests/support/test-turns.ts';
import { argumentsFor } from '../../tests/support/tool-arguments.ts';
import { builtinToolGroups } from '../start/builtin-tools.ts';
import { privateCompany } from './private-company.test-support.ts';

/** They wait for what is not there in a test. */
const idle = ['decide', 'media.speak', 'browser.save_secret', 'browser.save_totp'];

test('in a turn for others, no tool tells what is hidden from them from what is not there', {
  timeout: 300_000,
}, async () => {
  const { services, mara, ids, attempts, turns, piasTools, mailTools } = await privateCompany();
  const [{ id: secret } = { id: '' }] = services.secrets.list();
  const { id: person } = addColleague(services, { name: 'Quinn' });
  const { agent, file, space } = ids;
  const agents = { agent, with: agent, who: agent, lead: agent, manager: agent, successor: agent, members: agent };
  // Chats and to-dos are numbered one after another, so that there is one tells nothing.
  const hidden: Record<string, string> = { ...agents, file, space, secret, person };
  const goneOf = (id: string) => id.replace(/.$/, (end) => (end === 'a' ? 'b' : 'a'));
  const gone = Object.fromEntries(Object.entries(hidden).map(([name, id]) => [name, goneOf(id)]));

  const answerTo = async (call: ReturnType<typeof toolsOf>, name: string, args: JsonObject) => {
    let isAsked = false;
    let isDone = false;
    const going = call(name, args).finally(() => {
      isDone = true;
    });
    while (!isDone) {
      for (const { id } of services.security.requests()) {
        isAsked = true;
        services.security.answer(id, 'decline');
      }
      for (const turn of attempts.splice(0)) void turn.end('<idle/>');
      await settled();
    }
    const { text } = await going;
    const named = [...Object.values(hidden), ...Object.values(gone)];
    return { isAsked, text: named.reduce((all, id) => all.replaceAll(id, 'ID'), text) };
  };

  const { pias } = await turns();
  const own = services.tools.specsFor(services.agents.require(mara));
  const tools = new Map([...own, ...builtinToolGroups()].map((tool) => [tool.name, tool]));
  const told: unknown[] = [];
  for (const call of [piasTools(pias.runId), mailTools()]) {
    for (const [name, tool] of tools) {
      if (idle.includes(name)) continue;
      const runs = ['theirs', 'company'].includes(String(tool.shows));
      services.tools.register(runs ? tool : { ...tool, requires: undefined, worksWhen: undefined, run: () => 'ran' });
      const others = argumentsFor(tool, gone);
      for (const [at, args] of argumentsFor(tool, hidden).entries()) {
        const other = others[at] ?? {};
        if (JSON.stringify(args) === JSON.stringify(other)) continue;
        const answers = [await answerTo(call, name, args), await answerTo(call, name, other)];
        if (JSON.stringify(answers[0]) !== JSON.stringify(answers[1])) told.push([name, args, ...answers]);
      }
    }
  }
  expect(told).toEqual([]);
});
