import { compareVersions } from '../../../common/compare-versions.ts';

/** Before one joins them, `tests/peers/codex` has run with it. */
const codexVersions = ['0.167.0-alpha.3.2', '0.171.0-alpha.13', '0.171.0', '0.172.0'];
const firstClaudeVersion = '2.1.303';

/** Whether this version of a CLI is known to write into its transcript only what it was sent. */
export function isVerifiedCliVersion(engine: string, version: string): boolean {
  if (engine === 'codex') return codexVersions.includes(version);
  return engine === 'claude' && compareVersions(/^\d+\.\d+\.\d+/.exec(version)?.[0] ?? '', firstClaudeVersion) >= 0;
}
