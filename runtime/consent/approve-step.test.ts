import { expect, test } from 'vitest';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import type { ToolContext } from '../tools/tool-context.ts';
import { approveStep } from './approve-step.ts';
import type { StepFacts } from './step-facts.ts';

/** What the person is asked about a press, and how often the page was read until then. */
async function asked(money: 'ask' | 'yes', facts: (reading: number) => Partial<StepFacts>) {
  const { services, mara, chat } = await testCompany();
  services.settings.update({ security: { mode: 'trust', money, message: 'ask' } });
  const { turn } = toolsOf(services, mara, { conversationId: chat([mara]) });
  let readings = 0;
  const reading = {
    target: async () => ({ role: 'button', url: 'https://shop.example/', ...facts(++readings) }),
    shown: (text: string) => text,
    asks: '',
    isOutdated: () => false,
  };
  let summary = '';
  const answering = setInterval(() => {
    for (const request of services.security.requests()) {
      summary = request.summary;
      services.security.answer(request.id, 'decline');
    }
  }, 20);
  const context: ToolContext = { services, ...turn, callId: 'call_1' };
  await approveStep(context, { action: 'click' }, reading).catch(() => {});
  clearInterval(answering);
  return { summary, readings };
}

const card = 'Visa •••• 4242';
const frame = (text: string | null) => [{ address: 'https://bills.example/', text }];

test('a press waits for the frame that says whether it pays', async () => {
  const late = (text: string) => (reading: number) => ({
    name: 'Looks good',
    page: card,
    frames: frame(reading < 3 ? null : text),
  });
  expect(await asked('ask', late('Total 45.00 €'))).toEqual({
    summary: expect.stringContaining('pay or order'),
    readings: 3,
  });
  expect(await asked('ask', late('Blue cups are back'))).toEqual({ summary: '', readings: 3 });
});

test('who may pay unasked still asks before a letter goes out beside a bill', async () => {
  const { summary, readings } = await asked('yes', () => ({ name: 'Send', page: card, frames: frame(null) }));
  expect({ summary, readings }).toEqual({ summary: expect.stringContaining('send a message'), readings: 1 });
});
