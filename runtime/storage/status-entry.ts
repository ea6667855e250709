/** Runs; runs in a reduced way; goes on by itself; somebody has to act. */
export type StatusWord = 'ok' | 'fallback' | 'waits' | 'needs you';

export interface StatusEntry {
  word: StatusWord;
  part: string;
  reason: string;
}

/** An entry that is not yet filed under its part. */
export type Finding = [word: StatusWord, reason: string];

const maxProblemsPerPart = 5;

/** For a part with many members: those that are fine in one line, then the first problems. */
export function groupFindings(problems: Finding[], fine: string[], fineText: (names: string) => string): Finding[] {
  const findings = problems.slice(0, maxProblemsPerPart);
  if (problems.length > findings.length) findings.push(['waits', `+${problems.length - findings.length} more not ok`]);
  if (fine.length > 0) findings.unshift(['ok', fineText(fine.join(', '))]);
  return findings;
}
