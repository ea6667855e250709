import { agentFiles } from '../../storage/agent-folder.ts';

export type EditedPart = 'system' | 'human' | 'manifest' | 'skills' | 'all';

/** What a changed path below an agent's folder is about. Pictures, prompt copies and the last turn's files: nothing. */
export function editedPart([name, ...below]: readonly string[]): EditedPart | undefined {
  if (name === undefined) return 'all';
  if (name === agentFiles.system) return 'system';
  if (name === agentFiles.skills) return 'skills';
  if (below.length > 0) return undefined;
  if (name === agentFiles.human) return 'human';
  return name === agentFiles.manifest ? 'manifest' : undefined;
}
