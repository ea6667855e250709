import { is } from '../../../common/fields/is.ts';
import { effortLevels } from '../../../common/models/effort-levels.ts';
import { partNeeds, splitLimits } from '../split-limits.ts';

const { titleChars, briefChars, returnsChars, partsPerCall } = splitLimits;

/** Text that says something. */
export const words = (max: number) => is.text(max).schema({ minLength: 1 });

/** What an agent says of a part. The service reads it again: it knows the rules between the fields. */
export const partSpecFields = {
  title: words(titleChars),
  brief: words(briefChars).about(
    'All the part knows, in plain sentences: for whom and why, what good looks like, what is known and decided, how it checks its result itself.',
  ),
  returns: words(returnsChars).maybe().about('What I want back.'),
  context: is
    .oneOf(['brief', 'fork'])
    .maybe()
    .about(
      'brief (default): starts fresh from its brief; fork: starts as me up to now, for a piece needing what I just learned.',
    ),
  hide: is.texts(100).maybe().about('fork: my context items (context.list ids) it starts without.'),
  hideBefore: is.text().maybe().about('fork: everything older than this item, but keep.'),
  keep: is.texts(100).maybe(),
  needs: is
    .oneOf(partNeeds)
    .maybe()
    .about(
      "What the piece's hardest step asks of whoever does it. check: its result can be held line by line against what is given. chain: a long way over many sources, cases or steps, each needing care. judgment: it hangs on meaning, tone, a decision or edge cases that must hold.",
    ),
  model: words(200).maybe().about('A model by name instead; unset, needs decides.'),
  effort: is.oneOf(effortLevels).maybe(),
  temperature: is.number(0, 2).maybe(),
  after: is
    .list(is.integer(1, partsPerCall - 1), partsPerCall - 1)
    .maybe()
    .about('Parts it waits for.'),
  worktree: is.boolean.maybe().about('true: its own git worktree for file changes (agents.split_merge).'),
  chat: words(80).maybe().about('The chat its work is for.'),
};
