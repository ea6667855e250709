import { access, constants, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { runProgram } from '../adb/run-program.ts';
import { sdkFolders } from './sdk-places.ts';

export interface ApkInfo {
  package: string;
  versionCode: string;
  versionName: string;
}

export type SdkServices = Pick<Services, 'supervisor' | 'outside'>;

/** Reads an app's file before it goes to a phone. */
export async function apkInfo(services: SdkServices, apk: string, signal?: AbortSignal): Promise<ApkInfo> {
  const aapt = await newestAapt(services);
  if (!aapt) {
    throwUnavailable('Install Android SDK Build-Tools (aapt2) to read the APK package and version before installing.');
  }
  const program = { command: aapt, args: ['dump', 'badging', apk], env: services.outside.env };
  const limits = { timeoutMs: 20 * secondMs, maxBytes: 512 * 1024, signal };
  const { code, stdout } = await runProgram(services.supervisor, program, limits);
  if (code !== 0) throwBadRequest('Android SDK build tools could not inspect this APK. Nothing was installed.');
  const facts = /^package: name='([^']*)' versionCode='(\d+)' versionName='(.*?)'(?=\s|$)/m.exec(stdout.toString());
  const [, name = '', versionCode = '', versionName = ''] = facts ?? [];
  if (!isPackageName(name)) {
    throwUnavailable('The SDK could not read this APK’s package and version. Nothing was installed.');
  }
  return { package: name, versionCode, versionName: firstChars(versionName, 256) };
}

export function isPackageName(name: string): boolean {
  return name.length <= 255 && /^[a-z]\w*(?:\.[a-z]\w*)*$/i.test(name);
}

/** The path of an SDK program; nothing when it is not there to be run. */
export async function sdkProgram({ outside }: SdkServices, folder: string, name: string): Promise<string | undefined> {
  if (outside.env.OSTREL_ADB === 'none') return undefined;
  const path = join(folder, process.platform === 'win32' ? `${name}.exe` : name);
  return access(path, constants.X_OK).then(
    () => path,
    () => undefined,
  );
}

async function newestAapt(services: SdkServices): Promise<string | undefined> {
  for (const folder of sdkFolders(services.outside)) {
    const versions = await readdir(join(folder, 'build-tools')).catch(() => []);
    const newestFirst = versions.sort((a, b) => b.localeCompare(a, 'en', { numeric: true }));
    for (const version of newestFirst) {
      const path = await sdkProgram(services, join(folder, 'build-tools', version), 'aapt2');
      if (path) return path;
    }
  }
  return undefined;
}
