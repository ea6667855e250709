import { expect, test } from 'vitest';
import { attempt } from '../../common/attempt.ts';
import type { JsonObject } from '../../common/json.ts';
import type { Method } from '../../common/methods/methods.ts';
import { permissionCategories, type SecuritySettings } from '../../common/security/security-settings.ts';
import { trustSwitches } from '../../common/security/security-topics.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { argumentsFor } from '../../tests/support/tool-arguments.ts';
import { telegramConnectTool } from '../connectors/telegram/telegram-connect-tool.ts';
import { connectTool } from '../devices/tools/connect-tool.ts';
import { buildRpcRegistry } from '../rpc/registrars.ts';
import { type NeedOfCall, needOfCall } from '../security/agent-need.ts';
import { verdictRanks } from '../security/security-verdict.ts';
import { builtinToolGroups } from '../start/builtin-tools.ts';
import { TurnReader } from '../turns/reader/turn-reader.ts';
import { stepNeeds } from './pipeline/step-needs.ts';
import type { ToolContext } from './tool-context.ts';
import type { Need, ToolDefinition } from './tool-definition.ts';

const unset = Object.fromEntries(permissionCategories.map((one) => [one, null]));
const open: Partial<SecuritySettings> = Object.fromEntries(
  permissionCategories.map((one) => [one, asksFor(one) === 'chosen' ? 'all' : 'yes']),
);
/** Both modes as they begin, and with one switch that asks. */
const settings: Record<string, Partial<SecuritySettings>> = {
  trust: { mode: 'trust' },
  secure: { mode: 'secure' },
  ...Object.fromEntries(trustSwitches.map((one) => [`trust, ${one} asks`, { mode: 'trust', [one]: 'ask' }])),
  ...Object.fromEntries(
    permissionCategories.map((one) => [`secure, ${one} asks`, { mode: 'secure', ...open, [one]: asksFor(one) }]),
  ),
};

const ofLooking = { when: ['secure, web asks'], why: 'it looks at what a page shows already, and loads nothing' };
const ofShowing = { when: ['secure, web asks'], why: 'it puts something before a person, whose own window loads it' };
const ofAgents = { when: ['secure, team asks'], why: 'what is set of an agent is a setting of the company' };
const ofOwnEntries = {
  when: ['trust, message asks', 'secure', 'secure, message asks'],
  why: 'it changes entries of the company alone, of which nobody is told',
};
/** Methods that ask less than a tool which does the same: in which settings, and by what rule of their own. */
const asksLess: Partial<Record<Method, { when: string[]; why: string }>> = {
  'agents.create': ofAgents,
  'agents.setHome': ofAgents,
  'agents.setText': ofAgents,
  'agents.update': ofAgents,
  'bridges.connectTelegram': {
    when: ['trust, message asks', 'secure, message asks'],
    why: 'it is judged by the account that it connects',
  },
  'browser.pull': ofLooking,
  'browser.subscribe': ofLooking,
  'calendar.add': ofOwnEntries,
  'calendar.addIcs': { when: ['secure, web asks'], why: 'it is judged by the account that it connects' },
  'calendar.move': ofOwnEntries,
  'calendar.remove': { ...ofOwnEntries, when: ['trust, message asks'] },
  'pane.open': ofShowing,
  'pane.share': ofShowing,
};

test('an agent is asked by `ot` whenever the tool that does the same asks', async () => {
  const { services, mara, ben, chat } = await testCompany();
  const registry = buildRpcRegistry();
  const { turn } = toolsOf(services, mara, { conversationId: chat([mara]) });
  const reader = new TurnReader(services, mara, turn.runId);
  const context: ToolContext = { ...turn, services, callId: 'call_1', reader };
  const path = '/elsewhere/plan.md';
  const entry = { id: 'web-1', panel: 'web', url: 'https://example.com/' };
  const ids = { agent: ben, path, url: entry.url };
  const given = { id: ben, agentId: ben, path, entry, externalChatId: '-100' };
  const calls: JsonObject[] = [given, { ...given, deviceId: 'dev_1', patch: { deviceId: 'dev_1' } }];

  const rankOf = (need: Need) => {
    const verdict = services.security.check({ agentId: mara, runId: turn.runId, ...need });
    return verdictRanks[verdict] + (verdict === 'ask' && need.eachTime ? 0.5 : 0);
  };
  const rankOfCall = (need: NeedOfCall) => {
    if (need === 'open') return verdictRanks.open;
    if (need === 'person') return verdictRanks.closed;
    if (need === 'person-secure')
      return services.security.current().mode === 'trust' ? verdictRanks.open : verdictRanks.closed;
    return rankOf(typeof need === 'string' ? { capability: need } : need);
  };

  const ways = [...builtinToolGroups(), telegramConnectTool({} as never), connectTool({} as never)].flatMap((tool) =>
    (tool.needs.byOt ?? []).map((method) => {
      const { agent, params } = registry.ruleOf(method) ?? {};
      // A call is only asked about a place that it names.
      const { path, url, entry } = params?.properties ?? {};
      const asked = needsOf(tool).filter((need) => (!('path' in need) || path) && (!('site' in need) || url || entry));
      return {
        method,
        name: `${tool.name}: ${method}`,
        asked,
        calls: calls.map((one) => needOfCall(agent!, one, mara)),
      };
    }),
  );
  function needsOf(tool: ToolDefinition): Need[] {
    const { properties = {}, required = [] } = tool.inputSchema;
    const choices = required.flatMap((name) => (properties[name]?.enum ?? []).map((one) => ({ [name]: one })));
    return argumentsFor(tool, ids)
      .flatMap((args) => [args, ...choices.map((one) => ({ ...args, ...one }))])
      .flatMap((args) => attempt(() => stepNeeds(tool, args, tool.describe(args, context), context)) ?? []);
  }

  const less = Object.entries(settings).flatMap(([when, security]) => {
    services.settings.update({ security: { ...unset, ...security } });
    return ways
      .filter(({ asked, calls }) => Math.max(0, ...asked.map(rankOf)) > Math.min(...calls.map(rankOfCall)))
      .map(({ method, name }) => ({ method, name, when }));
  });
  const unasked = less.filter(({ method, when }) => !asksLess[method]?.when.includes(when));
  expect(unasked.map(({ name, when }) => `${name} (${when})`)).toEqual([]);
  // Nor does the table excuse what asks by now.
  const excused = Object.entries(asksLess).flatMap(([method, { when }]) => when.map((one) => `${method} (${one})`));
  expect(excused.filter((one) => !less.some(({ method, when }) => one === `${method} (${when})`))).toEqual([]);
  // Whoever asks nothing says no methods that do the same: one of the same name asks nothing either.
  const namesakes = builtinToolGroups().filter(({ name, needs }) => !needs.byOt && registry.ruleOf(name as Method));
  const free = (name: string) =>
    calls.every((one) => needOfCall(registry.ruleOf(name as Method)!.agent!, one, mara) === 'open');
  expect(namesakes.filter(({ name }) => !free(name)).map(({ name }) => name)).toEqual([]);
  // These ask only with arguments that are not made up here.
  const untried = ['skills.save: skills.save', 'tools.call: companies.tool', 'computer.batch: computer.preview'];
  expect(ways.filter(({ asked }) => asked.length === 0).map(({ name }) => name)).toEqual(untried);
});

function asksFor(category: (typeof permissionCategories)[number]): 'chosen' | 'ask' {
  return category === 'read' || category === 'write' ? 'chosen' : 'ask';
}
