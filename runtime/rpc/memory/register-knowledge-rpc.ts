import { knowledgeMethods } from '../../../common/methods/knowledge.ts';
import { skillMethods } from '../../../common/methods/skills.ts';
import { registrar } from '../registrar.ts';
import { forgetKnowledge, listKnowledgePage } from './knowledge.ts';
import { deleteMode, deleteSkill, getModes, getSkills, openSkill, writeMode, writeSkill } from './skills-and-modes.ts';

export const registerKnowledgeRpc = registrar(
  { ...knowledgeMethods, ...skillMethods },
  {
    'knowledge.list': { agent: 'open', run: listKnowledgePage },
    'knowledge.forget': { agent: 'open', secure: true, run: forgetKnowledge },
    'skills.list': { agent: 'open', run: getSkills },
    'skills.open': { agent: 'setup', secure: true, run: openSkill },
    'skills.save': { agent: 'setup', run: writeSkill },
    'skills.delete': { agent: 'setup', secure: true, run: deleteSkill },
    'modes.list': { agent: 'open', run: getModes },
    'modes.save': { agent: 'setup', secure: true, run: writeMode },
    'modes.delete': { agent: 'setup', secure: true, run: deleteMode },
  },
);
