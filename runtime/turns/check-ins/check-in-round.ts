import type { Services } from '../../services.ts';
import { colleaguesIn, joinedWords, type WhoseWords, wordsFor } from '../../visibility/whose-words.ts';
import { wordsOfTasks } from '../input/words-of.ts';
import type { OpenLoop } from './open-loops.ts';

/** What one check-in names. */
interface Round {
  loops: OpenLoop[];
  wokenBy: WhoseWords;
  /** It goes on with the turn that ended. */
  isTurns: boolean;
}

interface EndedTurn {
  wokenBy: WhoseWords;
  wasCheckIn: boolean;
  outcome: string;
}

/**
 * An agent has one check-in at a time, and a turn has the rights of the least of those whose work it names: so it names that
 * of the same people alone. After the turn's own comes the others', and after a check-in theirs first. Work that was told to a
 * model at home alone is brought up apart, since it goes on there.
 */
export function checkInRound(services: Services, loops: readonly OpenLoop[], turn?: EndedTurn): Round {
  const keyOf = (words: WhoseWords, home = '') => [colleaguesIn(words).join(), home].join('\n');
  const rounds = new Map<string, Round>();
  for (const loop of loops) {
    const task = loop.kind === 'task' ? services.tasks.repo.get(loop.id) : undefined;
    const told = loop.kind === 'line' && joinedWords(turn?.wokenBy ?? loop.wokenBy, loop.wokenBy);
    const wokenBy = told || (task ? wordsOfTasks(task) : wordsFor([]));
    const key = keyOf(wokenBy, task?.ledger.toldAtHome);
    const known = rounds.get(key);
    if (known) known.loops.push(loop);
    else rounds.set(key, { loops: [loop], wokenBy, isTurns: false });
  }
  if (!turn) return [...rounds.values()][0] ?? { loops: [], wokenBy: wordsFor([]), isTurns: false };
  const own = keyOf(turn.wokenBy);
  const ofTurn = { loops: rounds.get(own)?.loops ?? [], wokenBy: turn.wokenBy, isTurns: true };
  const others = [...rounds].flatMap(([key, round]) => (key === own ? [] : round));
  const isTurnsNext = turn.outcome === 'failed' || (ofTurn.loops.length > 0 && !turn.wasCheckIn);
  return isTurnsNext ? ofTurn : (others[0] ?? ofTurn);
}
