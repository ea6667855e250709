import { OstrelError } from '../../../common/errors.ts';
import type { Handler } from '../registrar.ts';

export const staySignedIn: Handler<'session.stay'> = ({ name, former }, { scope, services }) => {
  const isPassing = scope.kind === 'owner' && scope.person && !scope.main && !scope.deviceId;
  if (!isPassing) throw new OstrelError('forbidden', 'Only a browser on this computer asks for this, and once.');
  return { token: services.pwa.keepSignedIn(name, former) };
};
