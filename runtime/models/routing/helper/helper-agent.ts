import { systemId } from '../../../../common/ids.ts';
import { generalModeKey } from '../../../../common/records/mode.ts';
import type { RouteRequest } from '../route-request.ts';

/** The agent under which the runtime routes its own calls. */
export const helperAgent: RouteRequest['agent'] = {
  id: systemId,
  name: 'Tamsel',
  mode: generalModeKey,
  modelPolicy: {},
};
