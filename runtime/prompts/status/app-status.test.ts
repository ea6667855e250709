import { expect, test } from 'vitest';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { ensureDemoAccount } from '../../models/accounts/start-accounts.ts';
import { fitList } from './app-status-tool.ts';

test('app.status gives the overview as text and facts, and names a source that fails', async () => {
  const { services, ben } = await testCompany();
  await ensureDemoAccount(services);
  await services.catalog.refresh();
  services.settings.update({ routing: { embeddings: 'local', decision: 'gone:model' } });
  const status = async () => (await toolsOf(services, ben)('app.status', {})).text;
  expect(await status()).toMatchInlineSnapshot(`
    "## App status (live)
    - First run: not finished
    - Spaces: none
    - Agents: 4 active (manager Mara)
    - Accounts: Demo engine (compatible, ok, plan test)
    - Strong model: usable – Fake model
    - Decisions: Fake model on Demo engine (a chat model; no decision model connected; gone:model is not available now) · Search by meaning: MiniLM-L12 multilingual is not available now (settings.json routing.decision, routing.embeddings)
    - Routing: cost mode balanced · paid use off
    - Linked PCs: none
    - Phones/browsers paired on this PC: 0
    - Chat bridges on this PC: Telegram off"
  `);

  services.agents.spaces.list = () => {
    throw new Error('broken');
  };
  expect(await status()).toMatch(/- Could not be read now: spaces, agents\n- First run: not finished\n- Accounts: /);
});

test.each([
  [[], 'L: none'],
  [['aaaa', 'bbbb', 'cccccccc'], 'L: aaaa, bbbb, cccccccc'],
  [['aaaa', 'bbbb', 'cccc', 'dddd'], 'L: aaaa, bbbb +2 more'],
  [['a'.repeat(30), 'b'], `L: ${'a'.repeat(11)}… +1 more`],
])('%j fits into 23 characters as %s', (items, line) => {
  expect(fitList('L: ', items, 23)).toBe(line);
});
