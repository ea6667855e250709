import { dropUndefined } from '../../common/columns.ts';
import { cleanName } from '../../common/text/clean-name.ts';
import type { Services } from '../services.ts';

interface LinkedPc {
  n?: number;
  name: string;
  online: boolean;
}

/** The company's other PCs, as agents are told of them. */
export function linkedPcs({ pcs, devices }: Services): LinkedPc[] {
  return pcs
    .linked()
    .map(({ id, n, name }) => dropUndefined({ n, name: cleanName(name), online: devices.isOnline(id) }));
}
