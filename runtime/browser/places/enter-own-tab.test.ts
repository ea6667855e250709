import { expect, test } from 'vitest';
import type { ToolContext } from '../../tools/tool-context.ts';
import { enterOwnTab } from './enter-own-tab.ts';

test('a page that the person has opened to the agent on another PC is entered at once', async () => {
  let looks = 0;
  const tabOf = async () => {
    if (++looks > 9) throw new Error('It looks at the page for ever.');
    return { tab: 't', page: { url: () => 'https://shop.example/' } };
  };
  const security = {
    current: () => ({ mode: 'secure', web: 'chosen', webDomains: [] }),
    sitesOfTurn: () => [],
    check: () => 'open',
    // Of what was said elsewhere, the gate here notes nothing.
    gateAll: async () => ({ ok: true }),
  };
  const services = { browsers: { tabOf }, security, runs: { notes: () => [] } };
  const context = { services, agent: { id: 'ben', name: 'Ben' }, said: ['web'] } as unknown as ToolContext;
  expect(await enterOwnTab(context)).toMatchObject({ tab: 't' });
});
