import { knowledgeMethods } from '../../../common/methods/knowledge.ts';
import { noteMethods } from '../../../common/methods/notes.ts';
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
import { getNotes, getNotesMeta, saveNotes } from './notes.ts';
import { deleteMode, deleteSkill, getModes, getSkills, openSkill, writeMode, writeSkill } from './skills-and-modes.ts';

export const registerKnowledgeRpc = registrar(
  { ...knowledgeMethods, ...skillMethods },
  {
    'knowledge.list': { agent: 'open', run: listKnowledgePage },
    'knowledge.search': { agent: 'person', lasts: false, run: searchKnowledge },
    'knowledge.forget': { agent: 'open', secure: true, run: forgetKnowledge },
    'knowledge.toShare': { agent: 'open', run: (_, { services }) => notesToShare(services) },
    'knowledge.share': { agent: 'person', secure: true, lasts: false, run: shareKnowledge },
    'skills.list': { agent: 'open', run: getSkills },
    'skills.open': { agent: 'setup', secure: true, run: openSkill },
    'skills.save': { agent: 'setup', words: ['description', 'body'], run: writeSkill },
    'skills.delete': { agent: 'setup', secure: true, run: deleteSkill },
    'modes.list': { agent: 'open', run: getModes },
    'modes.save': { agent: 'setup', secure: true, words: ['instructions'], run: writeMode },
    'modes.delete': { agent: 'setup', secure: true, run: deleteMode },
  },
);

export const registerNotesRpc = registrar(noteMethods, {
  'notes.get': { agent: 'open', script: true, colleague: 'member', run: getNotes },
  'notes.meta': { agent: 'open', script: true, colleague: 'member', run: getNotesMeta },
  'notes.save': { agent: 'open', colleague: 'member', words: ['text'], run: saveNotes },
  'references.remember': { agent: 'open', run: rememberReference },
  'privacy.purgeProviderHistory': { agent: 'setup', secure: true, run: purgeProviderHistory },
});
