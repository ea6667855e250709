import { type HandsRefusal, handsRefusals } from '../../../common/desktop/hands.ts';
import { isErrorCode, OstrelError } from '../../../common/errors.ts';

export const protectedDesktopText =
  'Windows is waiting at the lock screen or a Windows prompt, or the active desktop could not be verified. In Secure mode, I cannot operate it; please unlock or confirm directly in Windows.';

export function protectedDesktopError(): OstrelError {
  return new OstrelError('forbidden', protectedDesktopText);
}

export function refusalError({ code, message, wheel }: HandsRefusal): OstrelError {
  switch (code) {
    case handsRefusals.protectedDesktop:
      return protectedDesktopError();
    case handsRefusals.personActive:
      return new OstrelError('conflict', message, { details: { humanActive: true, ...(wheel && { wheel }) } });
    case handsRefusals.covered:
      return new OstrelError('conflict', message, { details: { covered: true } });
    case handsRefusals.appBlocked:
      return new OstrelError('forbidden', message);
    case handsRefusals.undescribed:
      return new OstrelError('unavailable', message, { details: { undescribed: true } });
    default:
      return new OstrelError(isErrorCode(code) ? code : 'internal', message);
  }
}

export function goneError(how: 'stopped' | 'was restarted'): OstrelError {
  return new OstrelError('unavailable', `The computer-use helper ${how}. Re-observe before trying again.`);
}
