import { expect, test } from 'vitest';
import type { JsonSchema } from '../../common/fields/json-schema.ts';
import type { JsonObject } from '../../common/json.ts';
import { callMethod } from '../../tests/support/call-method.ts';
import type { toolsOf } from '../../tests/support/call-tool.ts';
import { settled } from '../../tests/support/test-turns.ts';
import { telegramConnectTool } from '../connectors/telegram/telegram-connect-tool.ts';
import { connectTool } from '../devices/tools/connect-tool.ts';
import { showsOf } from '../security/gate/known-links.ts';
import { builtinToolGroups } from './builtin-tools.ts';
import { privateCompany, privateWords } from './private-company.test-support.ts';
import type { ToolDefinition } from './tool-definition.ts';

// What a call does, and whether it goes through in a turn for a colleague and for the sender of a mail.
//   yes: unasked, and the tool shows what they may know     asks: the owner is asked first     varies: by the arguments
// A new tool gets its place here before an agent gets it.
const doors = `
does    colleague  mail
`;

/** They wait for what is not there in a test. */
const idle = ['decide', 'media.speak'];

test('every tool has a decision for turns for others, and tells them nothing private', {
  timeout: 300_000,
}, async () => {
  const { services, mara, ids, attempts, turns, piasTools, mailTools } = await privateCompany();
  const { owners, pias } = await turns();
  const sent = ({ system, input, history, tools }: typeof pias) => privateWords([system, input, history, tools]);
  expect(sent(owners)).toEqual(
    expect.arrayContaining(['zqchat', 'zqlaptop', 'zqlawyer', 'zqmood', 'zqnote', 'zqtask']),
  );
  expect(sent(pias)).toEqual([]);

  const late = [telegramConnectTool({} as never), connectTool({} as never)];
  const own = services.tools.specsFor(services.agents.require(mara));
  const tools = new Map([...own, ...builtinToolGroups(), ...late].map((tool) => [tool.name, tool]));
  const leaks: string[] = [];
  const rows = new Map([...tools].map(([name, { does }]) => [name, [typeof does === 'string' ? does : 'varies']]));
  for (const call of [piasTools(pias.runId), mailTools()]) {
    for (const [name, tool] of tools) {
      const runs = !idle.includes(name) && ['theirs', 'company'].includes(showsOf(tool, {}, ['somebody']));
      // What the gate decides about needs no screen, no phone and no network.
      services.tools.register(runs ? tool : { ...tool, requires: undefined, worksWhen: undefined, run: () => 'ran' });
      const [first = {}, ...more] = argumentsFor(tool, ids);
      rows.get(name)?.push(await decision(call, name, first));
      for (const args of runs ? more : []) await decision(call, name, args);
    }
  }

  async function decision(call: ReturnType<typeof toolsOf>, name: string, args: JsonObject): Promise<string> {
    let asked = false;
    let isDone = false;
    const going = call(name, args).finally(() => {
      isDone = true;
    });
    while (!isDone) {
      for (const { id } of services.security.requests()) {
        asked = true;
        services.security.answer(id, 'decline');
      }
      for (const turn of attempts.splice(0)) void turn.end('<idle/>');
      await settled();
    }
    const { text, isError, ...result } = await going;
    const words = privateWords([text, result]);
    if (words.length > 0) leaks.push(`${name} ${JSON.stringify(args)}: ${words}`);
    if (asked) return 'asks';
    return isError && /This turn follows what/.test(text) ? '-' : 'yes';
  }
  expect(leaks).toEqual([]);
  expect(table(rows)).toEqual(doors.trim().split('\n').slice(1).join('\n'));
});

test("a colleague's page and the tools of a turn for them list the same", async () => {
  const { services, pia, turns, piasTools } = await privateCompany();
  const call = piasTools((await turns()).pias.runId);
  for (const list of ['agents.list', 'spaces.list', 'people.list'] as const) {
    const shown: { name: string }[] = await callMethod(services, list, {}, pia.scope);
    const told: { name: string }[] = JSON.parse((await call(list)).text);
    expect([list, told.map(({ name }) => name)]).toEqual([list, shown.map(({ name }) => name)]);
  }
});

/** Those that a call needs, then each of the others with them. */
function argumentsFor({ inputSchema }: ToolDefinition, ids: Record<string, string>): JsonObject[] {
  const { properties = {}, required = [] } = inputSchema;
  const value = (name: string, schema: JsonSchema): unknown => {
    const { enum: choices, anyOf, type, items, minItems = 1, minimum = 1, minLength = 1 } = schema;
    if (choices) return choices[0];
    if (anyOf) return value(name, anyOf[0] ?? {});
    switch ([type].flat()[0]) {
      case 'array':
        return Array.from({ length: minItems || 1 }, (_, at) => (at ? `other ${at}` : value(name, items ?? {})));
      case 'object':
        return argumentsFor({ inputSchema: schema } as ToolDefinition, ids)[0];
      case 'integer':
      case 'number':
        return minimum;
      case 'boolean':
        return true;
    }
    const known = Object.keys(ids).find((key) => name.toLowerCase().startsWith(key));
    return (known && ids[known]) || 'divorce'.padEnd(minLength, '.');
  };
  const needed = Object.fromEntries(required.map((name) => [name, value(name, properties[name] ?? {})]));
  const others = Object.entries(properties).filter(([name]) => !required.includes(name) && !added.includes(name));
  return [needed, ...others.map(([name, schema]) => ({ ...needed, [name]: value(name, schema) }))];
}

/** By the pipeline: they lead to other PCs, or wait. */
const added = ['device', 'waitFor', 'company'];

function table(rows: Map<string, string[]>): string {
  const groups = new Map<string, string[]>();
  for (const [name, row] of rows) {
    const key = row.map((cell, at) => cell.padEnd([8, 11, 0][at] ?? 0)).join('');
    groups.set(key, [...(groups.get(key) ?? []), name]);
  }
  return [...groups].map(([key, names]) => `${key}\n    ${names.sort().join(' ')}`).join('\n');
}
