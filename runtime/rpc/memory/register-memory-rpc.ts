import { knowledgeMethods } from '../../../common/methods/knowledge.ts';
import { skillMethods } from '../../../common/methods/skills.ts';
import { notesToShare } from '../../memory/knowledge/share-notes.ts';
import { registrar } from '../registrar.ts';
import {
  forgetKnowledge,
  listKnowledgePage,
  purgeProviderHistory,
  rememberReference,
  searchKnowledge,
  shareKnowledge,
} from './knowledge.ts';
import { deleteMode, deleteSkill, getModes, getSkills, openSkill, writeMode, writeSkill } from './skills-and-modes.ts';

export const registerKnowledgeRpc = registrar(
  { ...knowledgeMethods, ...skillMethods },
  {
    'knowledge.list': { agent: 'open', run: listKnowledgePage },
    'knowledge.search': { agent: 'person', lasts: false, run: searchKnowledge },
    'knowledge.forget': { agent: 'open', secure: true, run: forgetKnowledge },
    'knowledge.toShare': { agent: 'open', run: (_, { services }) => notesToShare(services) },
    'knowledge.share': { agent: 'person', secure: true, lasts: false, run: shareKnowledge },
    'references.remember': { agent: 'open', run: rememberReference },
    'privacy.purgeProviderHistory': { agent: 'setup', secure: true, run: purgeProviderHistory },
    'skills.list': { agent: 'open', run: getSkills },
    'skills.open': { agent: 'setup', secure: true, run: openSkill },
    'skills.save': { agent: 'setup', words: ['description', 'body'], run: writeSkill },
    'skills.delete': { agent: 'setup', secure: true, run: deleteSkill },
    'modes.list': { agent: 'open', run: getModes },
    'modes.save': { agent: 'setup', secure: true, words: ['instructions'], run: writeMode },
    'modes.delete': { agent: 'setup', secure: true, run: deleteMode },
  },
);
