import { dropUndefined } from '../../../common/columns.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { knowledgeMethods } from '../../../common/methods/knowledge.ts';
import { skillMethods } from '../../../common/methods/skills.ts';
import { forgetEverywhere } from '../../memory/knowledge/forget-everywhere.ts';
import { notesToShare, shareNotes } from '../../memory/knowledge/share-notes.ts';
import { keptReason, rememberMessage } from '../../memory/references.ts';
import { findNotesByWords } from '../../memory/search/find-by-words.ts';
import { personOfCall, signerOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const getSkills: Handler<'skills.list'> = ({ every }, { services: { skills } }) => {
  // The page asks right after it has saved a skill's file.
  skills.invalidate();
  return every ? skills.every() : skills.list();
};

const openSkill: Handler<'skills.open'> = ({ id }, { services }) => services.skills.open(id);

const writeSkill: Handler<'skills.save'> = ({ name, description, body, ownerAgentId, modes }, { services }) => {
  const skill = services.skills.save({ name, description, body, ownerAgentId, modes });
  services.bus.emit('skills.changed', {});
  return skill;
};

const deleteSkill: Handler<'skills.delete'> = ({ name }, { services: { skills, bus } }) => {
  skills.remove(name);
  bus.emit('skills.changed', {});
  return { ok: true };
};

const getModes: Handler<'modes.list'> = (_, { services: { modes } }) => {
  // The page asks right after it has saved a mode's file.
  modes.invalidate();
  return modes.listFiles();
};

const writeMode: Handler<'modes.save'> = (fields, { services }) => services.modes.save({ ...fields });

const deleteMode: Handler<'modes.delete'> = ({ key }, { services }) => ({
  ok: true,
  ...services.modes.remove(key),
});

const listKnowledgePage: Handler<'knowledge.list'> = async (params, { services: { knowledge } }) => {
  const { cursor: offset = 0, limit = 50, ...filter } = params;
  const found = await knowledge.list({ ...filter, offset, limit: limit + 1 });
  return dropUndefined({
    items: found.slice(0, limit),
    next: found.length > limit ? String(offset + limit) : undefined,
    kinds: offset === 0 ? await knowledge.kinds() : undefined,
  });
};

const searchKnowledge: Handler<'knowledge.search'> = ({ text, limit = 20, skip }, { services }) =>
  findNotesByWords(services, text, limit, skip);

const shareKnowledge: Handler<'knowledge.share'> = (params, { services }) => {
  shareNotes(services, params);
  return { ok: true };
};

const forgetKnowledge: Handler<'knowledge.forget'> = async (params, context) => {
  if (!params.confirm) rejectParam('confirm', 'true (forgetting deletes every version and cannot be undone)');
  return { ok: true, ids: await forgetEverywhere(context.services, params.id, signerOfCall(context)) };
};

const rememberReference: Handler<'references.remember'> = (params, context) =>
  rememberMessage(context.services, { ...params }, personOfCall(context));

const getReason: Handler<'references.why'> = async ({ messageId }, context) => {
  const why = await keptReason(context.services, messageId, personOfCall(context));
  return dropUndefined({ why });
};

const purgeProviderHistory: Handler<'privacy.purgeProviderHistory'> = (params, { services }) => {
  if (!params.confirm) rejectParam('confirm', 'true (deleting the provider history cannot be undone)');
  return services.retention.purgeProviderHistory(params.accountId);
};

export const registerKnowledgeRpc = registrar(
  { ...knowledgeMethods, ...skillMethods },
  {
    'knowledge.list': { agent: 'open', run: listKnowledgePage },
    'knowledge.search': { agent: 'person', lasts: false, run: searchKnowledge },
    'knowledge.forget': { agent: 'open', secure: true, run: forgetKnowledge },
    'knowledge.toShare': { agent: 'open', run: (_, { services }) => notesToShare(services) },
    'knowledge.share': { agent: 'person', secure: true, lasts: false, run: shareKnowledge },
    'references.why': { agent: 'person', lasts: false, run: getReason },
    'references.remember': { agent: 'open', run: rememberReference },
    'privacy.purgeProviderHistory': { agent: 'setup', secure: true, run: purgeProviderHistory },
    'skills.list': { agent: 'open', run: getSkills },
    'skills.open': { agent: 'setup', secure: true, run: openSkill },
    'skills.save': { agent: 'setup', run: writeSkill },
    'skills.delete': { agent: 'setup', secure: true, run: deleteSkill },
    'modes.list': { agent: 'open', run: getModes },
    'modes.save': { agent: 'setup', secure: true, run: writeMode },
    'modes.delete': { agent: 'setup', secure: true, run: deleteMode },
  },
);
