import { throwBadRequest } from '../../../../common/errors.ts';
import type { Space } from '../../../../common/records/space.ts';
import type { Services } from '../../../services.ts';

export function activeSpace({ org }: Services, id: string | undefined): Space | undefined {
  const space = id ? org.spaces.get(id) : undefined;
  return space?.archivedAt === undefined ? space : undefined;
}

export function requireActiveSpace(services: Services, id: string): Space {
  const missing = 'This space does not exist or is archived (spaces.list shows the active ones).';
  return activeSpace(services, id) ?? throwBadRequest(missing);
}
