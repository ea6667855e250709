import type { JsonSchema } from '../../../../common/fields/json-schema.ts';
import { noteKinds } from '../../../../common/records/knowledge.ts';
import { strictObject } from '../../../models/helper-calls/answer-object.ts';

export const proposedEfforts = ['low', 'medium', 'high', 'xhigh', 'max'] as const;

export const keptNotes: JsonSchema = {
  type: 'array',
  description:
    'What said here will matter later and memory does not hold yet? Three at most, what was said last first.',
  items: strictObject({
    n: { type: 'integer', description: '0 for a new note, else the number of the entry it updates.' },
    from: {
      type: 'array',
      description: 'Which lines is it from? Their numbers in [ ].',
      items: { type: 'integer' },
    },
    folder: { type: 'string', enum: ['company', 'people', 'agent', 'chat', 'branch'] },
    kind: { type: 'string', enum: noteKinds },
    title: { type: 'string' },
    text: { type: 'string' },
    instead: {
      type: 'string',
      description: 'What does that entry say that no longer holds? Its own words, or "".',
    },
  }),
};

/** The four questions that the effort depends on stand before it, so that the model answers them first. */
export const subconsciousAnswer = strictObject({
  hardest: { type: 'string', description: 'What is the hardest step this turn will meet, in a few words?' },
  fixed: { type: 'boolean', description: 'Is the way of that step already fixed?' },
  shows: { type: 'boolean', description: 'Would a miss in it show by itself when the step runs?' },
  together: { type: 'boolean', description: 'Do several things have to fit together in it at once?' },
  effort: {
    type: 'string',
    enum: [...proposedEfforts, 'same'],
    description:
      'The least effort that hardest step needs – "same" when the line says it is decided or the turn has started?',
  },
  why: { type: 'string', description: 'How heavy is this turn, in one short sentence for the person?' },
  hints: {
    type: 'array',
    description: 'Which entries could change what this turn does?',
    items: strictObject({
      n: { type: 'integer', description: "The entry's number." },
      line: {
        type: 'string',
        description: 'What does it change in this turn, in one sentence of at most 200 characters?',
      },
    }),
  },
  keep: keptNotes,
  thought: { type: 'string', description: 'My own keywords, or "".' },
});
