import { accountReady } from '../../../../common/models/accounts/blocked.ts';
import { type Finding, groupFindings } from '../../../storage/status-entry.ts';
import type { EngineFact } from '../status-facts.ts';

export function engineFindings(accounts: EngineFact[]): Finding[] {
  if (accounts.length === 0) {
    return [['needs you', 'no account connected – the person connects one in Settings › Models']];
  }
  const othersRun = accounts.some(({ state, hold }) => accountReady({ enabled: true, state }) && !hold);
  const problems: Finding[] = [];
  const fine: string[] = [];
  for (const account of accounts) {
    const problem = accountProblem(account, othersRun);
    if (problem) problems.push(problem);
    else fine.push(account.name);
  }
  return groupFindings(problems, fine, (names) => `${names} signed in`);
}

function accountProblem(
  { name, state, byKey, away, host, hold, why }: EngineFact,
  othersRun: boolean,
): Finding | undefined {
  if (state === 'needs_login') {
    if (byKey) return ['needs you', `${name}: no working API key – the person enters another one in Settings › Models`];
    return ['needs you', `${name}: sign-in lapsed – accounts.sign_in starts it, the person finishes it`];
  }
  if (state === 'error') {
    const error = `${name}: error${why ? ` (${why.replace(/\.$/, '')})` : ''}`;
    return othersRun
      ? ['fallback', `${error} – the other accounts take its turns`]
      : ['needs you', `${error} and no other account runs`];
  }
  if (away) return ['waits', `${name}: not reachable – it returns by itself`];
  if (state === 'unreachable') {
    const down = `${name}: ${host ? `no answer from ${host}` : 'not running on this PC'}`;
    return othersRun
      ? ['fallback', `${down} – the other accounts take its turns; it returns by itself once it answers`]
      : ['needs you', `${down} and no other account runs – the person starts it`];
  }
  return hold || state === 'cooling' ? ['waits', `${name}: ${hold ?? 'cooling'}`] : undefined;
}
