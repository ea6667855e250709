import { expect, test } from 'vitest';
import { urlHost } from '../../../common/web-hosts.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { wordsFor } from '../../visibility/whose-words.ts';

const mailbox = 'app:post';
const mail = 'When do you open on Friday? Our list: https://shop.example/list?day=5';

/** Mara keeps a note, and her next turn is for the sender of a mail. */
async function mailedCompany() {
  const { services, mara, next } = await testTurns();
  for (const name of ['app.post.read', 'app.post.search']) {
    const describe = () => reversibleEffect('Mail');
    services.tools.register(
      defineTool({
        name,
        description: 'Mail',
        fields: {},
        category: 'read',
        does: 'reads',
        needs: {},
        describe,
        run: () => mail,
      }),
    );
  }
  const path = 'company/door.md';
  await toolsOf(services, mara)('memory.write', { path, title: 'Door', description: 'The code', text: 'It is 4711.' });
  const turnFor = async (who: string) => {
    services.wakes.wake({ agentId: mara, reason: 'event', note: 'New mail', wokenBy: wordsFor([who]) });
    const { runId, end } = await next();
    const call = toolsOf(services, mara, { runId });
    const verdict = (address: string) =>
      services.security.check({ agentId: mara, runId, capability: 'web', site: urlHost(address), address });
    return { call, verdict, end };
  };
  return { services, path, turnFor };
}

test('what a mail’s turn read in the notes leaves in no address that the agent makes up', async () => {
  const { services, path, turnFor } = await mailedCompany();
  const { call, verdict, end } = await turnFor(mailbox);
  await call('app.post.read');
  expect(verdict('https://bakery.example/hours')).toBe('open');

  expect((await call('memory.read', { path })).text).toContain('4711');
  expect(verdict('https://shop.example/list?day=5')).toBe('open');
  expect(verdict('https://shop.example/list?day=4711')).toBe('ask');
  const address = 'https://shop.example/?door=4711';
  const sent = call('web.fetch', { url: address });
  await expect.poll(() => services.security.requests()).toMatchObject([{ summary: `Fetch ${address}` }]);
  services.security.answer(services.security.requests()[0]!.id, 'decline');
  expect((await sent).isError).toBe(true);
  await end('<idle/>');

  // The next mail’s turn still knows what this one read.
  expect((await turnFor(mailbox)).verdict(address)).toBe('ask');
});
