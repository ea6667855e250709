import { lostAnswers as worked } from '../../../../common/methods/changing-methods.ts';

/** The page's build puts the answers themselves here: its first screen does not load the whole table. */
export const lostAnswers = worked;
