import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { shellQuoted } from '../../ot/launcher-texts.ts';
import { blockingNote, type Opened, type OpenTarget, type PhoneState, type StepOptions } from '../phone-records.ts';
import type { AdbDriver } from './adb-driver.ts';

export async function openOnPhone(
  driver: AdbDriver,
  wanted: string | undefined,
  { url, package: name, app }: OpenTarget,
  options: StepOptions,
): Promise<Opened> {
  if (app && !url && !name) {
    throwBadRequest(
      'Over ADB I open an app by its package (phone.apps lists them); the name under its icon works on a phone with the Tamsel app.',
    );
  }
  const opened = url ? readUrl(url) : readPackage(name);
  const serial = await driver.devices.pick(wanted);
  const look = () => driver.state(serial, options).catch(() => undefined);
  const before = await look();
  options.signal?.throwIfAborted();
  const blocked = before && (before.locked || before.biometric) ? blockingNote(before) : undefined;
  if (blocked) throw new OstrelError('conflict', `Nothing was opened. ${blocked}`);
  if (!url && before?.front?.pkg === opened) return { opened, already: true };

  await (url ? openLink(driver, serial, opened, options) : openApp(driver, serial, opened, options));
  const after = await look();
  return { opened, ...whatIsKnown(before, after) };
}

async function openLink({ adb }: AdbDriver, serial: string, url: string, { signal }: StepOptions): Promise<void> {
  const line = `am start -a android.intent.action.VIEW -d ${shellQuoted(url)}`;
  const { stdout, stderr } = await adb.privateShell(serial, line, { signal });
  // It says so, and calls that a success.
  const [, problem] = /^Error:?\s*(.*)/im.exec(`${stdout}\n${stderr}`) ?? [];
  if (problem === undefined) return;
  // It may repeat the link, which may be a stored one.
  const why = firstChars(oneLine(problem.replace(/\{.*/s, '').replaceAll(url, 'the link')), 200);
  throwUnavailable(`The phone did not open the link: ${why || 'it gave no reason'}.`);
}

async function openApp({ adb }: AdbDriver, serial: string, name: string, { signal }: StepOptions): Promise<void> {
  const line = `monkey -p ${name} -c android.intent.category.LAUNCHER 1`;
  const { code, stdout, stderr } = await adb.shell(serial, line, { allowFailure: true, signal });
  if (/No activities found|monkey aborted/i.test(stdout + stderr)) {
    throw new OstrelError('not_found', `The app ${name} is not installed or has no launcher screen.`);
  }
  if (code !== 0) throwUnavailable(`The app ${name} could not be opened.`);
}

function whatIsKnown(before: PhoneState | undefined, after: PhoneState | undefined): Omit<Opened, 'opened'> {
  if (after?.biometric) return { biometric: true };
  return before ? {} : { stateUnknown: true };
}

function readUrl(text: string): string {
  const url = tryParseUrl(text.trim()) ?? throwBadRequest('Give a valid URL.');
  if (!/^https?:$/.test(url.protocol)) throwBadRequest('Only http and https links can be opened on the phone.');
  return url.href;
}

function readPackage(text = ''): string {
  const name = text.trim();
  if (!/^[a-z]\w*(?:\.[a-z]\w*)+$/i.test(name)) {
    throwBadRequest('Give a URL or an app package name like com.whatsapp.');
  }
  return name;
}
