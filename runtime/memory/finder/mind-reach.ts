import { attempt } from '../../../common/attempt.ts';
import { compareText } from '../../../common/text/compare-text.ts';
import type { Services } from '../../services.ts';
import { sortEntries } from '../folder/note-files.ts';
import { searchFolders } from '../search/knowledge-query.ts';

interface MindReach {
  /** The empty one is the whole memory. */
  folders: string[];
  /** Notes lie directly in the top folder. */
  root: boolean;
}

const scopeFolders = ['agents', 'branches', 'chats', 'references', 'company'];

/** The memory folders that an agent searches by default: those of its scopes, and the person's own topic folders. */
export function mindReach({ db, knowledge }: Services, agentId: string): MindReach {
  const reach = () => {
    const top = sortEntries('', knowledge.memory.entries(''));
    const topics = top.folders.filter((folder) => !scopeFolders.includes(folder)).sort(compareText);
    return { folders: [...searchFolders(db, { agentId }), ...topics], root: top.notes.length > 0 };
  };
  return attempt(reach) ?? { folders: [''], root: false };
}
