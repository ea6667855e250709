import { throwBadRequest } from '../../../../common/errors.ts';
import type { Space } from '../../../../common/records/space.ts';
import type { Services } from '../../../services.ts';

export function activeSpace({ agents }: Services, id: string | undefined): Space | undefined {
  const space = id ? agents.spaces.get(id) : undefined;
  return space?.archivedAt === undefined ? space : undefined;
}

export function requireActiveSpace(services: Services, id: string): Space {
  const missing = 'This space does not exist or is archived (spaces.list shows the active ones).';
  return activeSpace(services, id) ?? throwBadRequest(missing);
}
