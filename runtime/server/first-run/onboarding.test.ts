import { expect, test } from 'vitest';
import { uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { companySetUp } from '../../devices/company-set-up.ts';
import { onboardingGreeting } from '../../prompts/onboarding/onboarding-greeting.ts';
import { Onboarding } from './onboarding.ts';

test('the first run ends in the chat with the top manager, greets once and wakes nobody', async () => {
  const services = await testServices();
  const onboarding = new Onboarding(services);
  expect(() => onboarding.start()).toThrow('There is no Manager on the team.');
  services.agents.create({ template: 'head', createdBy: 'human' });
  const manager = services.agents.create({ template: 'manager', createdBy: 'human' });

  const { conversationId } = onboarding.start();
  expect(companySetUp(services)).toBe(true);
  onboarding.reset();
  expect([services.settings.get().onboarding, companySetUp(services)]).toEqual([
    { completed: false, step: 'ai' },
    true,
  ]);
  expect(onboarding.start()).toEqual({ conversationId });

  const { start, answer } = onboardingGreeting(services);
  expect(services.chats.messages(conversationId)).toMatchObject([
    { authorId: 'human', body: start },
    { authorId: manager.id, body: answer },
  ]);
  expect([services.wakes.pending(), services.log.problems()]).toEqual([0, []]);
});

test.for([
  ['pt-BR', 'en', "Hi Ada, I'm your Manager at Loom."],
  ['de-AT', 'de', 'Hallo Ada, ich bin dein Manager bei Loom.'],
  ['fr', 'fr', 'Bonjour Ada, je suis votre Manager chez Loom.'],
  ['es', 'es', 'Hola, Ada. Soy tu Manager en Loom.'],
] as const)(
  'the shipped texts for %s are whole and name the security mode in force',
  async ([language, flag, hello]) => {
    const services = await testServices();
    services.settings.update({ profile: { name: ' Ada ', company: 'Loom', language } });
    const { start, answer } = onboardingGreeting(services);
    expect(start).toMatch(/^[^\n{]+\?$/);
    expect(answer.slice(0, hello.length)).toBe(hello);
    expect(answer.split('\n\n')).toHaveLength(4);
    expect(answer).toContain('Trust AI');
    services.settings.update({ security: { mode: 'secure' } });
    expect(onboardingGreeting(services).answer).not.toMatch(/Trust AI|\{\{|```/);

    const cards = services.promptTexts.render('onboarding', { cards: 'yes', [`lang_${flag}`]: 'yes' });
    expect(uiBlocksOf(cards).map(({ block }) => block.type)).toEqual(['choice']);
    expect(cards).not.toContain('Manager');
  },
);

test('without a text the Manager still greets, and no words are put in the mouth of the person', async () => {
  const services = await testServices({ promptTexts: { text: () => '' } });
  expect(onboardingGreeting(services)).toEqual({ start: '', answer: "Hi, I'm your Manager. What should I do first?" });
});
