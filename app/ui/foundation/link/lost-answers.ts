// What the first screen has to know of `changing-methods.ts`, which it does not load. The types keep both alike.
import type { LostAnswer, MethodWith } from '../../../../common/methods/changing-methods.ts';

const lostAnswers = {
  'chats.create': 'once',
  'messages.stop': 'again',
  'messages.schedule': 'once',
  'blocks.answer': 'again',
  'tasks.create': 'once',
  'tasks.addLine': 'once',
  'tasks.finish': 'again',
  'tasks.answerCard': 'once',
  'tasks.handOverItem': 'once',
  'tasks.runAgain': 'once',
  'spaces.save': 'once',
  'agents.create': 'once',
  'agents.newPortrait': 'once',
  'runs.cancel': 'again',
  'people.save': 'once',
  'accounts.add': 'secret',
  'calendar.add': 'once',
  'secrets.save': 'secret',
  'secrets.saveGroup': 'secret',
  'work.stop': 'again',
} satisfies { [Word in Exclude<LostAnswer, 'fails'> as MethodWith<Word>]: Word };

export const lostAnswerOf = (method: string): LostAnswer | undefined =>
  (lostAnswers as Partial<Record<string, LostAnswer>>)[method];
