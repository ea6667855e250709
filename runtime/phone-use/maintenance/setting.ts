import { throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { shellQuoted } from '../../ot/launcher-texts.ts';
import type { PhoneCommands } from './maintenance.ts';

export interface SettingRequest {
  action: 'get' | 'put';
  namespace: 'system' | 'secure' | 'global';
  key: string;
  value?: string;
}

const longestValue = 2048;

export async function changeSetting(phone: PhoneCommands, { action, namespace, key, value }: SettingRequest) {
  if (!/^[\w.][\w.-]{0,127}$/.test(key)) throwBadRequest('Pass a system, secure or global setting and a valid key.');
  const read = async () => {
    const output = await phone.shell(`settings get ${namespace} ${key}`, { maxBytes: 8192 });
    const text = output.replace(/\r?\n$/, '');
    return text === 'null' ? null : text;
  };
  if (action === 'get' && value === undefined) return { namespace, key, value: await read() };
  if (action !== 'put' || value === undefined || value.length > longestValue || /[\u0000-\u001f\u007f]/.test(value)) {
    throwBadRequest(
      `Use get without value, or put with a value of at most ${longestValue} characters and no control characters.`,
    );
  }
  await phone.privateShell(`settings put ${namespace} ${key} ${shellQuoted(value)}`);
  if ((await read()) !== value) {
    throwUnavailable('Android did not read back the requested setting. It may have rejected or normalized the value.');
  }
  return { namespace, key, saved: true };
}
