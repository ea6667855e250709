import { aiLanguages } from '../../../../common/settings/choices.ts';
import { defaultAi, partsAtOnceRange } from '../../../../common/settings/settings.ts';
import { choice, number, section, sharedFreely, wholeNumber } from './builders.ts';

export const ai = section({
  key: 'ai',
  title: 'AI – how the agents work',
  optional: true,
  keys: [
    choice(
      'language',
      sharedFreely,
      'The language the agents work in among themselves: same = yours, english = English',
      aiLanguages,
      defaultAi.language,
    ),
    wholeNumber('partsAtOnce', sharedFreely, 'How many pieces of work one agent may run at the same time', {
      ...partsAtOnceRange,
      default: defaultAi.partsAtOnce,
    }),
  ],
});

export const pointer = section({
  key: 'pointer',
  title: 'Pointer – how the agents move the mouse',
  optional: true,
  keys: [
    number('pace', sharedFreely, "How long an agent's mouse movement takes", {
      min: 0.25,
      max: 4,
      allowed: '1 = like a hand, 0.5 = twice as fast, null = as the browser or desktop has it',
    }),
  ],
});
