import { join } from 'node:path';
import { throwBadRequest } from '../../../common/errors.ts';
import type { SkillInfo } from '../../../common/records/skill.ts';
import type { Services } from '../../services.ts';
import { agentSkillsDir, agentsDir, isAgentFolderName } from '../../storage/agent-folder.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { folderNames } from './folder-names.ts';

export interface SkillRoot extends Pick<SkillInfo, 'source' | 'readOnly' | 'ownerAgentId' | 'main'> {
  folder: string;
}

/** Every folder that holds skills. Of two copies that rank alike, that of the earlier root wins. */
export function skillRoots({ paths, outside, agents }: Services): SkillRoot[] {
  const ofAgent = (parent: string, id: string): SkillRoot => ({
    folder: join(parent, id, 'skills'),
    source: 'agent',
    readOnly: false,
    ownerAgentId: id,
  });
  const [inData, inWorkspace] = [agentsDir(paths.data), join(paths.workspace, 'agents')];
  return [
    ...folderNames(inData)
      .filter((id) => isAgentFolderName(id) && agents.get(id))
      .map((id): SkillRoot => ({ ...ofAgent(inData, id), main: true })),
    ...folderNames(inWorkspace).map((id) => ofAgent(inWorkspace, id)),
    { folder: join(paths.workspace, 'skills'), source: 'user', readOnly: false },
    { folder: join(outside.home, '.codex', 'skills'), source: 'user', readOnly: true },
    { folder: join(outside.home, '.claude', 'skills'), source: 'user', readOnly: true },
    { folder: join(paths.resources, 'skills'), source: 'builtin', readOnly: true },
  ];
}

/** The root in which a new skill gets its folder. */
export function rootOfNewSkill(
  { data, workspace }: DataPaths,
  { ownerAgentId, main }: { ownerAgentId?: string; main?: boolean },
): string {
  if (main) return agentSkillsDir(data, ownerAgentId ?? throwBadRequest('A Main Skill needs its agent.'));
  if (ownerAgentId === undefined) return join(workspace, 'skills');
  if (!/^[\w.-]+$/.test(ownerAgentId) || /^\.$|\.\./.test(ownerAgentId)) throwBadRequest('Invalid agent folder.');
  return join(workspace, 'agents', ownerAgentId, 'skills');
}
