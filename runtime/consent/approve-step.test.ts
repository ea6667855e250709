import { expect, test } from 'vitest';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { Yes } from '../security/gate/yes.ts';
import type { ToolContext } from '../tools/tool-context.ts';
import { TurnReader } from '../turns/reader/turn-reader.ts';
import { noteColleagues } from '../visibility/colleague-turn.ts';
import { approveStep } from './approve-step.ts';
import type { StepFacts } from './step-facts.ts';

/**
 * What the person is asked about a press, and how often the page was read until then. `forMail`: in the turn of a mail, where
 * they had been asked about the call.
 */
async function asked(money: 'ask' | 'yes', facts: (reading: number) => Partial<StepFacts>, forMail = false) {
  const { services, mara, chat } = await testCompany();
  services.settings.update({ security: { mode: 'trust', money, message: 'ask' } });
  const { turn } = toolsOf(services, mara, { conversationId: chat([mara]) });
  if (forMail) noteColleagues(services, turn.runId, ['app:post#7-1']);
  let readings = 0;
  const reading = {
    target: async () => ({ role: 'button', url: 'https://shop.example/', ...facts(++readings) }),
    shown: (text: string) => text,
    asks: '',
    call: Yes.to(mara, forMail ? {} : undefined),
    isOutdated: () => false,
  };
  let summary = '';
  const answering = setInterval(() => {
    for (const request of services.security.requests()) {
      summary = request.summary;
      services.security.answer(request.id, 'decline');
    }
  }, 20);
  const context: ToolContext = {
    services,
    ...turn,
    callId: 'call_1',
    reader: new TurnReader(services, turn.agent.id, turn.runId),
  };
  await approveStep(context, { action: 'click' }, reading).catch(() => {});
  clearInterval(answering);
  return { summary, readings };
}

const card = 'Visa •••• 4242';
const frame = (text: string | null) => [{ address: 'https://bills.example/', text }];

test('a press waits for the frame that says whether it pays', async () => {
  const late = (text: string) => (reading: number) => ({
    name: 'Looks good',
    page: 'Total 45.00 €',
    frames: frame(reading < 3 ? null : text),
  });
  expect(await asked('ask', late(card))).toEqual({
    summary: expect.stringContaining('pay or order'),
    readings: 3,
  });
  expect(await asked('ask', late('Blue cups are back'))).toEqual({ summary: '', readings: 3 });
});

test('who may pay unasked still asks before a letter goes out beside a bill', async () => {
  const { summary, readings } = await asked('yes', () => ({ name: 'Send', page: card, frames: frame(null) }));
  expect({ summary, readings }).toEqual({ summary: expect.stringContaining('send a message'), readings: 1 });
});

test('a step for a mail’s sender was shown with its call, and asks once more only for money', async () => {
  const letter = () => ({ name: 'Send', page: 'To: ben@shop.example' });
  const bill = () => ({ name: 'Pay now', page: `Total 45.00 € ${card}` });
  const summaries = [await asked('ask', letter), await asked('ask', letter, true), await asked('ask', bill, true)];
  expect(summaries.map(({ summary }) => summary)).toEqual([
    expect.stringContaining('send a message'),
    '',
    expect.stringContaining('pay or order'),
  ]);
});
