import { expect, test, vi } from 'vitest';
import type { Method } from '../../common/methods/methods.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { buildRpcRegistry } from '../rpc/registrars.ts';
import { builtinToolGroups } from '../start/builtin-tools.ts';
import { whyToolUnavailable } from './offer/availability.ts';

vi.mock('../outside/browser-program.ts', () => ({ hasBrowser: () => false }));

/** What agents still do by `ot` where no tool that does the same works, and why. */
const worksAlone: Partial<Record<Method, string>> = {
  'browser.input': 'no agent may call it anywhere',
  'browser.pull': 'it looks at what is open already',
  'browser.subscribe': 'it looks at what is open already',
  'computer.preview': 'it needs a screen itself, and says so',
  'pane.open': 'it shows more than pages',
  'pane.share': 'it shows more than pages',
  'side.open': 'it opens the page in the window of the person, which needs no browser of the agent',
};

test('what no tool can do on this PC, `ot` refuses for the same reason', async () => {
  const { services, mara } = await testCompany();
  const tools = builtinToolGroups();
  const ways = new Set(tools.flatMap(({ needs }) => needs.byOt ?? []));
  const sameAs = (method: Method) => tools.filter(({ needs }) => needs.byOt?.includes(method));
  const lost = [...ways].filter((method) => sameAs(method).every(({ worksWhen }) => worksWhen));
  // Here none of these works. A tool with another condition needs that to fail above, too, or its methods go untried.
  const works = lost.filter((method) => sameAs(method).some(({ worksWhen }) => worksWhen?.here(services)));
  expect(works).toEqual([]);
  expect(lost).toEqual(expect.arrayContaining(Object.keys(worksAlone)));

  const url = 'https://example.com/';
  const registry = buildRpcRegistry();
  for (const method of lost.filter((one) => !worksAlone[one])) {
    const why = whyToolUnavailable(services, sameAs(method)[0]!);
    const given = Object.entries({ agentId: mara, url });
    const params = given.filter(([name]) => registry.ruleOf(method)?.params?.properties?.[name]);
    const call = callMethod(services, method, Object.fromEntries(params), callers.agent(mara));
    await expect(call, method).rejects.toThrow(why);
  }
  const evalTool = tools.find(({ name }) => name === 'browser.eval')!;
  expect(whyToolUnavailable(services, evalTool)).toContain('This PC has no Google Chrome');
});
