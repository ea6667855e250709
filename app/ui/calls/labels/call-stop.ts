import type { LiveCallState } from '../../../../common/records/call.ts';
import { listText } from '../../../../common/text/present-texts.ts';

type MayBeStopped = Pick<LiveCallState, 'agents' | 'stop'>;

/** Missing while nothing is on hold. */
export function heldWork({ stop, agents }: MayBeStopped): string | undefined {
  if (!stop) return undefined;
  const names = stop.agents.map((id) => agents.find(({ agentId }) => agentId === id)?.name ?? 'The agent');
  return names.length > 0 ? `${listText(names)}'s work is on hold` : 'The voice is quiet';
}

/** The same for those who speak in the call. `word` lets the work go on. */
export function stopBanner(call: MayBeStopped, word: string): string | undefined {
  const held = heldWork(call);
  return held && `Stopped · ${held}. Explain, then say "${word}" – or tap Continue.`;
}

export function continueWord(
  resumeWords: readonly string[] | undefined,
  language: string = globalThis.navigator?.language,
): string {
  return resumeWords?.[0] ?? (/^de/i.test(language) ? 'weiter' : 'continue');
}

export function gateLine({ gate }: Pick<LiveCallState, 'gate'>): string | undefined {
  return gate?.pending ? 'Tamsel is listening…' : undefined;
}
