import { expect, test } from 'vitest';
import { uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { companySetUp } from '../../devices/company-set-up.ts';
import { onboardingGreeting } from '../../prompts/onboarding/onboarding-greeting.ts';
import { Onboarding } from './onboarding.ts';

test('the first run ends in the chat with the top manager, greets once and wakes nobody', async () => {
  const s = await testServices();
  const onboarding = new Onboarding(s);
  expect(() => onboarding.start()).toThrow('There is no Manager on the team.');
  s.org.create({ template: 'head', createdBy: 'human' });
  const manager = s.org.create({ template: 'manager', createdBy: 'human' });

  const { conversationId } = onboarding.start();
  expect(companySetUp(s)).toBe(true);
  onboarding.reset();
  expect([s.settings.get().onboarding, companySetUp(s)]).toEqual([{ completed: false, step: 'ai' }, true]);
  expect(onboarding.start()).toEqual({ conversationId });

  const { start, answer } = onboardingGreeting(s);
  expect(s.chats.messages(conversationId)).toMatchObject([
    { authorId: 'human', body: start },
    { authorId: manager.id, body: answer },
  ]);
  expect([s.wakes.pending(), s.log.problems()]).toEqual([0, []]);
});

test.for([
  ['pt-BR', 'en', "Hi Ada, I'm your Manager at Loom."],
  ['de-AT', 'de', 'Hallo Ada, ich bin dein Manager bei Loom.'],
  ['fr', 'fr', 'Bonjour Ada, je suis votre Manager chez Loom.'],
  ['es', 'es', 'Hola, Ada. Soy tu Manager en Loom.'],
] as const)(
  'the shipped texts for %s are whole and name the security mode in force',
  async ([language, flag, hello]) => {
    const s = await testServices();
    s.settings.update({ profile: { name: ' Ada ', company: 'Loom', language } });
    const { start, answer } = onboardingGreeting(s);
    expect(start).toMatch(/^[^\n{]+\?$/);
    expect(answer.slice(0, hello.length)).toBe(hello);
    expect(answer.split('\n\n')).toHaveLength(4);
    expect(answer).toContain('Trust AI');
    s.settings.update({ security: { mode: 'secure' } });
    expect(onboardingGreeting(s).answer).not.toMatch(/Trust AI|\{\{|```/);

    const cards = s.prompts.render('onboarding', { cards: 'yes', [`lang_${flag}`]: 'yes' });
    expect(uiBlocksOf(cards).map(({ block }) => block.type)).toEqual(['choice']);
    expect(cards).not.toContain('Manager');
  },
);

test('without a text the Manager still greets, and no words are put in the mouth of the person', async () => {
  const s = await testServices({ prompts: { standardText: () => '' } });
  expect(onboardingGreeting(s)).toEqual({ start: '', answer: "Hi, I'm your Manager. What should I do first?" });
});
