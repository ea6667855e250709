import { expect, test } from 'vitest';
import type { RequestChoice } from '../../../common/records/security-request.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { mailbox, playedCompany, text } from '../played-apps.test-support.ts';

/** A mailbox with letters of Eva's. `isAnswered`: somebody has answered them. */
async function post({ isAnswered = false } = {}) {
  const company = await playedCompany({ mail: { Shop: mailbox } });
  const { services, played, mara } = company;
  const sends = { inputSchema: { type: 'object' }, annotations: { readOnlyHint: false, openWorldHint: true } };
  played.tools = ['reply', 'send'].map((name) => ({ name, ...sends }));
  await services.apps.idle();
  services.settings.update({ security: { mode: 'trust', message: 'yes' } });
  const [address, to] = ['eva@y.example', 'Eva <eva@y.example>'];
  played.answer = async (tool) => ({
    ...text(tool === 'reply_head' ? `to: ${to}` : 'Sent.'),
    structuredContent: { to, writesTo: [{ address, name: 'Eva' }], answered: isAnswered },
  });
  /** What the owner reads when they are asked. */
  const asked = async (step: Promise<{ isError: boolean }>, choice: RequestChoice = 'once') => {
    let isDone = false;
    void step.then(() => (isDone = true));
    await expect.poll(() => isDone || services.security.requests().length > 0).toBe(true);
    const [request] = services.security.requests();
    if (request) services.security.answer(request.id, choice);
    expect((await step).isError).toBe(false);
    return request?.text ?? request?.summary;
  };
  const ofMail = () => {
    const turn = toolsOf(services, mara, { origin: { source: 'app:shop', label: 'New mail' } });
    noteColleagues(services, turn.turn.runId!, ['app:shop']);
    return turn('app.shop.reply', { id: 'INBOX/7/5', text: 'Thank you.' });
  };
  return { ...company, asked, ofMail };
}

test('a second reply to a letter asks, by whichever tool', async () => {
  const { call, asked } = await post({ isAnswered: true });
  for (const [tool, args] of [
    ['reply', { id: 'INBOX/7/5', text: 'Yes.' }],
    ['send', { replyTo: 'INBOX/7/5', text: 'Yes.' }],
  ] as const) {
    expect(await asked(call(`app.shop.${tool}`, args))).toContain('was answered before');
  }
});

test('after "Always", three quick replies go to whoever answers each of them, then the owner is asked', async () => {
  const { services, asked, ofMail } = await post();
  expect(await asked(ofMail(), 'place')).toBeDefined();
  const next = async (ms: number) => {
    services.clock.advance(ms);
    return (await asked(ofMail()))?.includes('may be a machine') ?? false;
  };
  const quick = [];
  for (let letter = 0; letter < 7; letter++) quick.push(await next(3 * minuteMs));
  expect(quick).toEqual([false, false, true, false, false, true, false]);
  const slow = [];
  for (let letter = 0; letter < 5; letter++) slow.push(await next(2 * hourMs));
  expect(slow).toEqual(Array(5).fill(false));
});
