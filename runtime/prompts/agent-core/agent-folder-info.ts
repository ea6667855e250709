import { dropUndefined } from '../../../common/columns.ts';
import type { AgentFolderInfo } from '../../../common/records/agent-folder-info.ts';
import type { Services } from '../../services.ts';
import { agentSkillsDir, isAgentFolderName } from '../../storage/agent-folder.ts';
import { mainSkillProblems } from '../skills/main-skill-problems.ts';

/** Everything is read afresh, so the answer holds even while the watcher is down. */
export function agentFolderInfo(services: Services, agentId: string, full: boolean): AgentFolderInfo {
  const { agents, agentCore, paths, skills } = services;
  const agent = agents.require(agentId);
  agentCore.read(agentId);
  const notice = agentCore.notice(agentId);
  if (!isAgentFolderName(agentId)) return { agentId, inUse: false, notice, mainSkills: [] };

  skills.invalidate();
  const problems = mainSkillProblems(agentSkillsDir(paths.data, agentId), agentId, skills);
  const home = agentCore.homes.state(agentId);
  const shown = <Placed extends { path: string }>(placed: Placed) => (full ? placed : { ...placed, path: '' });
  return dropUndefined({
    agentId,
    folder: full ? agentCore.folder(agentId) : undefined,
    home: home && shown(home),
    inUse: agentCore.inUse(agentId),
    notice,
    human: agentCore.human(agentId),
    mainSkills: agentCore.mainSkills(agent).map(shown),
    skillProblems: problems.length > 0 ? problems : undefined,
  });
}
