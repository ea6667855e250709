import { minuteMs } from '../../../common/time/durations.ts';
import { UpdateError } from '../updater.ts';
import type { RunProgram } from './run-program.ts';

interface Expected {
  /** The running app, which the new one replaces. */
  bundle: string;
  version: string;
  /** The maker's team at Apple. */
  team: string;
}

const limitMs = 3 * minuteMs;

/** Fails unless the new app is whole, this application, the announced version and signed by its maker. */
export async function checkBundle(run: RunProgram, app: string, { bundle, version, team }: Expected): Promise<void> {
  const signature = await run('codesign', ['--verify', '--deep', '--strict', app], limitMs);
  if (signature.code !== 0) throw stepFailed('signature', signature.stderr);
  const [newId, ownId, newVersion] = await Promise.all([
    readKey(run, app, 'CFBundleIdentifier'),
    readKey(run, bundle, 'CFBundleIdentifier'),
    readKey(run, app, 'CFBundleShortVersionString'),
  ]);
  if (newId !== ownId) throw new UpdateError('ERR_UPDATE_BUNDLE_ID', 'The update is another application.');
  if (newVersion !== version) throw new UpdateError('ERR_UPDATE_VERSION', 'The update is not the announced version.');
  const isOurs = ['--test-requirement', `=${signerRequirement(team)}`];
  const signer = await run('/usr/bin/codesign', ['--verify', '--strict', ...isOurs, app], limitMs);
  if (signer.code !== 0) {
    throw new UpdateError('ERR_UPDATE_SIGNER', 'The update is not signed by the expected Tamsel developer.');
  }
}

export const stepFailed = (step: string, stderr: string) =>
  new UpdateError('ERR_UPDATE_VERIFY', `${step} failed: ${stderr.trim().slice(0, 200)}`);

async function readKey(run: RunProgram, app: string, key: string): Promise<string> {
  const args = ['-c', `Print :${key}`, `${app}/Contents/Info.plist`];
  const { code, stdout } = await run('/usr/libexec/PlistBuddy', args, limitMs);
  if (code !== 0) throw new UpdateError('ERR_UPDATE_VERIFY', `${key} not readable.`);
  return stdout.trim();
}

/** Apple's marks of certificates for apps outside its store. */
export function signerRequirement(team: string): string {
  return [
    'anchor apple generic',
    'certificate 1[field.1.2.840.113635.100.6.2.6]',
    'certificate leaf[field.1.2.840.113635.100.6.1.13]',
    `certificate leaf[subject.OU] = "${team}"`,
  ].join(' and ');
}
