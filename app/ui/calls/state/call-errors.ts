import { errorText } from '../../../../common/errors.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { systemInfo } from '../../data/load/store-state.ts';
import { errorDetails, failedWith } from '../../foundation/link/rpc-error.ts';

/** The PC that this window talks to runs an older version. */
export function isUnknownMethod(error: unknown): boolean {
  return failedWith(error, 'not_found') && errorDetails(error).method !== undefined;
}

export function olderPcText(what: string): string {
  const { deviceName = '', version } = systemInfo.peek() ?? {};
  const name = cutText(deviceName.trim(), 40) || 'The PC this device talks to';
  const runs = `${name} runs Tamsel ${version ?? 'in an older version'}`;
  return `${runs}, which can't do ${what} yet. It works once Tamsel there is updated.`;
}

export function callErrorText(error: unknown): string {
  return isUnknownMethod(error) ? olderPcText('this') : errorText(error);
}
