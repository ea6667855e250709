import { OstrelError } from '../../../../common/errors.ts';
import { asText } from '../../../../common/json.ts';
import { readBytes } from '../../../media/store/file-pieces.ts';
import type { Services } from '../../../services.ts';
import { otherHomes } from '../../moves/home-pcs.ts';
import { StandingFiles } from '../mirror/standing-files.ts';
import type { PieceServer } from '../pieces/file-piece-servers.ts';
import type { HomeHolder } from './home-holder.ts';
import { homeTree } from './home-tree.ts';

/** Gives the files of a home project to the PCs on which its agent is at home. */
export function homeServer(
  services: Pick<Services, 'paths' | 'kv' | 'pcs' | 'agents'>,
  holder: HomeHolder,
  now: PieceServer['now'],
): PieceServer {
  return {
    now,
    async piece({ agentId, rel, offset }, caller) {
      const id = asText(agentId);
      if (!otherHomes(services, id).includes(caller)) {
        const text = 'A home project travels only between the devices its agent is at home on.';
        throw new OstrelError('forbidden', text);
      }
      const folder = holder.current(id);
      if (!folder) return undefined;
      const files = new StandingFiles(homeTree(services, folder));
      const path = asText(rel);
      return typeof files.at(path) === 'object' ? readBytes(files.full(path), Number(offset)) : undefined;
    },
  };
}
