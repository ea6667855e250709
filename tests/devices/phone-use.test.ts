import { expect, test } from 'vitest';
import { talkToModel } from '../support/talk-to-model.ts';
import { company, join } from './danas-company.ts';

type Json = Record<string, unknown>;

test('an agent writes on the owner’s phone through its link, and learns when the phone goes', async () => {
  const { runtime, model, say, answers, chatId, runsAre } = await talkToModel('chat', { peer: 'lan' });
  const { home, phone } = await company(runtime);
  const [danas, anns] = [phone(), phone()];
  await join(home, danas, 1);
  // The agent hears of her.
  model.reply('<idle/>');
  await join(home, anns, { name: 'Ann' });
  await runsAre('done');
  const offer = { model: 'Pixel 7', screen: { width: 1080, height: 2400 }, ready: true };
  expect(await (await anns.dial()).call('phoneUse.attach', offer)).toBe('This device is not allowed to do that.');
  const link = await danas.dial();
  expect(await link.call('phoneUse.attach', offer)).toMatchObject({ pcs: [{ publicKey: expect.any(String) }] });

  const text = 'Grüße, 日本 😀\n"100%s"';
  model.reply([{ tool: 'phone.type', args: { text } }], [{ tool: 'phone.tap', args: { x: 5, y: 6 } }], 'Done.');
  await say('Write it on my phone.');
  const step = async (op: string): Promise<Json> => {
    for (;;) {
      const { id, method, params } = await link.receive();
      if (method !== 'phoneUse.request') continue;
      const asked = params as Json;
      if (asked.op === op) return { id, ...asked, linkId: id };
      link.send(JSON.stringify({ id, result: {} }));
    }
  };
  const typing = await step('type');
  expect(typing).toMatchObject({ args: { text }, by: expect.any(String), chat: chatId });
  link.send(JSON.stringify({ id: typing.linkId, result: { text } }));
  await step('tap');
  link.socket.terminate();
  const told = () => JSON.stringify(model.requests.at(-1));
  await expect.poll(told).toContain('The phone went offline before it answered this step. The step was sent');
  expect(told()).toContain('The field now reads');
  await expect.poll(async () => (await answers()).map(({ body }) => body)).toContain('Done.');
});
