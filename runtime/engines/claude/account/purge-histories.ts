import { OstrelError } from '../../../../common/errors.ts';
import type { Account } from '../../../../common/records/account.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { runCli } from '../../cli/run-cli.ts';
import type { ClaudeOptions } from '../claude-cli.ts';
import { envFor, requireClaude } from '../claude-cli.ts';

/** Has Claude Code delete every session that it keeps for the account. */
export async function purgeClaudeHistories(
  options: ClaudeOptions,
  account: Account,
): Promise<{ purged: boolean; message?: string }> {
  const program = await requireClaude(options);
  const { code, stdout, stderr, timedOut } = await runCli(options.supervisor, program, ['purge', '--all', '--yes'], {
    owner: `claude-purge:${account.id}`,
    env: envFor(options, account),
    cwd: options.cwd,
    timeoutMs: 2 * minuteMs,
    maxBytes: mebibyte,
  });
  if (timedOut) throw new OstrelError('timeout', 'Claude Code did not finish deleting its histories.');
  const said = `${stdout}\n${stderr}`;
  const hadNone = /No Claude Code project data found/i.test(said);
  if (code === 0 && (/\bPurged\b/.test(said) || !hadNone)) return { purged: true };
  if (hadNone) return { purged: false, message: 'Claude Code had no stored sessions for this account.' };
  throw new OstrelError('internal', `Claude Code could not delete its histories (exit ${code ?? 'unknown'}).`);
}
