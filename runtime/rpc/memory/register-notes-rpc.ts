import { noteMethods } from '../../../common/methods/notes.ts';
import { registrar } from '../registrar.ts';
import { purgeProviderHistory, rememberReference } from './knowledge.ts';
import { getNotes, getNotesMeta, saveNotes } from './notes.ts';

export const registerNotesRpc = registrar(noteMethods, {
  'notes.get': { agent: 'open', script: true, person: 'member', run: getNotes },
  'notes.meta': { agent: 'open', script: true, person: 'member', run: getNotesMeta },
  'notes.save': { agent: 'open', person: 'member', words: ['text'], run: saveNotes },
  'references.remember': { agent: 'open', run: rememberReference },
  'privacy.purgeProviderHistory': { agent: 'setup', secure: true, run: purgeProviderHistory },
});
