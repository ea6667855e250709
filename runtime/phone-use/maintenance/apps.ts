import { throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { isPackageName } from '../sdk/android-sdk.ts';
import type { PhoneCommands } from './maintenance.ts';

export const appActions = ['list', 'uninstall', 'disable', 'enable', 'clear', 'force-stop'] as const;

export interface AppsRequest {
  action: (typeof appActions)[number];
  package?: string;
  filter?: string;
  thirdParty?: boolean;
}

const mostListed = 500;

export async function changeApps(phone: PhoneCommands, request: AppsRequest): Promise<object> {
  const { action, package: name = '', filter, thirdParty } = request;
  if (action === 'list') return listApps(phone, request);
  if (filter !== undefined || thirdParty !== undefined) throwBadRequest('Use filter and thirdParty only with list.');
  if (!isPackageName(name)) throwBadRequest('Pass a valid Android package, like com.example.app.');
  const command = { disable: 'pm disable-user', 'force-stop': 'am force-stop' }[action as string] ?? `pm ${action}`;
  const result = (await phone.shell(`${command} --user current ${name}`)).trim();
  if (!confirms(action, name, result)) {
    throwUnavailable('Android did not confirm the app action. Check the package and try phone.apps list.');
  }
  return { package: name, action, ...(result && { result: firstChars(result, 512) }) };
}

async function listApps(phone: PhoneCommands, { package: name, filter = '', thirdParty }: AppsRequest) {
  if (name !== undefined) throwBadRequest('Use filter to narrow the app list.');
  const output = await phone.shell(`pm list packages --user current${thirdParty ? ' -3' : ''}`);
  const wanted = filter.toLowerCase();
  const names = [...output.matchAll(/^package:([\w.]{1,255})\r?$/gm)]
    .map(([, found = '']) => found)
    .filter((found) => found.toLowerCase().includes(wanted))
    .sort();
  return { packages: names.slice(0, mostListed), truncated: names.length > mostListed };
}

function confirms(action: AppsRequest['action'], name: string, result: string): boolean {
  if (action === 'clear' || action === 'uninstall') return result === 'Success';
  if (action === 'force-stop') return result === '';
  return new RegExp(`^Package ${name.replaceAll('.', '\\.')} new state: \\w`, 'm').test(result);
}
