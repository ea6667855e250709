import { OstrelError } from '../../../../common/errors.ts';
import type { Environment } from '../../../outside/addresses.ts';

const programSetting =
  /^(?:filter\..*\.(?:clean|smudge|process)|diff\.(?:external|.*\.(?:command|textconv))|merge\..*\.driver)$/i;

/** These neither write nor compare files. */
const plainCommands = ['rev-parse', 'symbolic-ref', 'show-ref', 'config', 'branch'];

/** Lists the settings by their scope, and starts nothing. */
export const listSettings = ['config', '--list', '--show-scope', '--name-only', '--null'];

/** Fetching what is missing starts programs too. */
export const noFetching: Environment = { GIT_ALLOW_PROTOCOL: 'none', GIT_NO_LAZY_FETCH: '1' };

export function mayStartPrograms(args: readonly string[]): boolean {
  return !plainCommands.includes(args[0] ?? '');
}

/**
 * A repository's own settings can name programs, which git starts as it writes, compares or merges files. Agents can
 * make repositories, so this would be a command that nobody was asked about. The settings of the person count as theirs.
 */
export function refuseOwnPrograms(settings: string): void {
  const fields = settings.split('\0');
  const named = fields.find((field, at) => {
    const scope = fields[at - 1];
    return at % 2 === 1 && (scope === 'local' || scope === 'worktree') && programSetting.test(field);
  });
  if (!named) return;
  throw new OstrelError(
    'forbidden',
    `This repository starts a program of its own (${named} in its git config). While commands need the person's yes, the app leaves it alone.`,
  );
}
