import { join } from 'node:path';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { signerRequirement } from '../../updates/mac/check-bundle.ts';
import { bundleOf } from '../../updates/mac/mac-install.ts';
import { type RunProgram, runProgram } from '../../updates/mac/run-program.ts';

interface PackedApp {
  appDir: string;
  executable: string;
  /** The maker's team at Apple. */
  team?: string;
}

export type KeyCopy = 'copied' | 'denied' | 'unavailable';

const checkMs = 15 * secondMs;
/** The system asks the person meanwhile. */
const copyMs = 2 * minuteMs;

/** Copies the key that macOS keeps under the product's former name. Only the maker's own app may touch it. */
export async function copyKeychainKey({ appDir, executable, team }: PackedApp, run = runProgram): Promise<KeyCopy> {
  const bundle = bundleOf(executable);
  if (!bundle || !team || !appDir.startsWith(`${bundle}/`)) return 'unavailable';
  if (!(await isSigned(run, bundle, team))) return 'unavailable';
  const helper = join(appDir, 'resources', 'computer', 'darwin', 'tamsel-mac-helper');
  const { code, timedOut } = await run(helper, ['--copy-tamsel-keyring'], copyMs);
  if (timedOut || code === 2) return 'denied';
  return code === 0 ? 'copied' : 'unavailable';
}

async function isSigned(run: RunProgram, bundle: string, team: string): Promise<boolean> {
  const requirement = ['--test-requirement', `=${signerRequirement(team)}`];
  return (await run('/usr/bin/codesign', ['--verify', '--strict', ...requirement, bundle], checkMs)).code === 0;
}
