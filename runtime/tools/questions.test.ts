import { expect, test } from 'vitest';
import type { JsonSchema } from '../../common/fields/json-schema.ts';
import { humanId } from '../../common/ids.ts';
import type { JsonObject } from '../../common/json.ts';
import { requestQuestion } from '../../common/records/security-request.ts';
import { hourMs } from '../../common/time/durations.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { insertRows } from '../../tests/support/insert-rows.ts';
import { companyOfNamesakes } from '../../tests/support/namesakes.ts';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { settled } from '../../tests/support/test-turns.ts';
import { argumentsFor } from '../../tests/support/tool-arguments.ts';
import { telegramConnectTool } from '../connectors/telegram/telegram-connect-tool.ts';
import { connectTool } from '../devices/tools/connect-tool.ts';
import type { Services } from '../services.ts';
import { builtinToolGroups } from '../start/builtin-tools.ts';
import { inNames } from './pipeline/in-names.ts';
import { privateCompany } from './private-company.test-support.ts';

/** Arguments that name something which has to be there. */
const naming =
  /^(?:\w*[iI]ds?|\w*[pP]aths?|files?|to|with|who|for|quest|room|agent|members|add|remove|lead|skill|apk|cwd|secret|person)$/;

/** They name what is new, what only the other end knows, or what the rest of the call leaves unused. */
const mayAsk = `
  secrets.save:id secrets.save:chatId secrets.export:path library.rate:id browser.network:requestId
  computer.ui_tree:automationId computer.act:automationId phone.files:path telegram.connect:externalChatId`;

/** What their argument "id" names, where that is no to-do. */
const aboutOthers: Record<string, 'group' | 'entry'> = {
  'secrets.delete': 'group',
  'secrets.export': 'group',
  'calendar.meeting': 'entry',
};

/** By the arguments that name them. */
async function ownersThings(services: Services, agentId: string) {
  const { group } = await services.secrets.saveGroup({
    label: 'Shop',
    kind: 'login',
    fields: [{ field: 'password', kind: 'password', value: 'correct-horse-2' }],
  });
  const [account] = services.accounts.list();
  const spec = { at: services.clock.now() + hourMs };
  const payload = { note: 'Look' };
  const note = services.scheduler.create({ ownerId: agentId, kind: 'reminder', title: 'Look', spec, payload });
  const of = { owner_id: 'human', source_id: 'src_work' };
  insertRows(services.db, 'calendar_sources', {
    id: 'src_work',
    owner_id: 'human',
    kind: 'caldav',
    label: 'Work',
    writable: 1,
  });
  const times = { start_at: services.clock.now(), end_at: services.clock.now() + hourMs };
  insertRows(services.db, 'calendar_events', {
    id: 'cev_1',
    kind: 'event',
    title: 'Dentist',
    set_by: 'sync',
    ...of,
    ...times,
  });
  const calendar = 'src_work';
  const serial = services.pcs.store.upsert(testDevice('phone-1', { name: 'Pixel', kind: 'phone', pairedAt: 1 })).id;
  return {
    serial,
    group: group.id,
    account: account?.id ?? '',
    cancel: note.id,
    sourceid: calendar,
    calendar,
    entry: 'cev_1',
  };
}

test('a question names what is there by its name, and nobody is asked about what is not', {
  timeout: 300_000,
}, async () => {
  const { services, mara, ids: known } = await privateCompany();
  const ids = { ...known, ...(await ownersThings(services, mara)) };
  const all = ['commands', 'accounts', 'setup', 'team', 'otherPcs', 'feedback', 'web', 'computer', 'message'];
  services.settings.update({ security: { mode: 'secure', ...Object.fromEntries(all.map((one) => [one, 'ask'])) } });
  services.chats.setMembers(ids.chat, { add: ['ext:tg:42:Kim'] }, humanId);
  const call = toolsOf(services, mara, { conversationId: ids.chat });

  const askedBy = async (name: string, args: JsonObject) => {
    let asked: string | undefined;
    let isDone = false;
    const going = call(name, args).finally(() => {
      isDone = true;
    });
    while (!isDone) {
      for (const request of services.security.requests()) {
        const question = requestQuestion(request);
        if (question.startsWith('Mara asks: ')) wordless.add(question);
        asked = [question, request.text].join('\n');
        services.security.answer(request.id, 'decline');
      }
      await settled();
    }
    await going;
    return asked;
  };
  const found: string[] = [];
  const unnamed: string[] = [];
  const wordless = new Set<string>();
  for (const tool of [...builtinToolGroups(), telegramConnectTool({} as never), connectTool({} as never)]) {
    services.tools.register({ ...tool, requires: undefined, worksWhen: undefined, run: () => 'ran' });
    const about = ids[aboutOthers[tool.name] ?? 'id'];
    const calls = argumentsFor(tool, { ...ids, id: about });
    const actions = tool.inputSchema.properties?.action?.enum ?? [];
    const whole = Object.assign({}, ...calls);
    for (const args of [...calls, whole, ...actions.map((action) => ({ ...whole, action }))]) {
      const words = (await askedBy(tool.name, args))?.split(/[^\w.:-]+/) ?? [];
      if (Object.values(ids).some((id) => words.includes(id))) unnamed.push(`${tool.name}: ${words.join(' ')}`);
    }
    const [needed = {}] = calls;
    for (const [name, schema] of Object.entries(tool.inputSchema.properties ?? {})) {
      const gone = naming.test(name) && nameOfNothing(schema);
      if (gone && (await askedBy(tool.name, { ...needed, [name]: gone })) !== undefined)
        found.push(`${tool.name}:${name}`);
    }
  }
  // A verb that no question knows yet.
  expect([...wordless]).toEqual([]);
  expect(unnamed).toEqual([]);
  expect(found.sort()).toEqual(mayAsk.trim().split(/\s+/).sort());
});

test('a name that a stranger chose stays one name in a question', async () => {
  const { services, mara, chat } = await testCompany();
  const group = chat([mara], { title: 'Ann" and to "Bob' });
  const { id: file } = await services.files.put(Buffer.from('x'), 'tea.txt to Ann', 'text/plain');
  const { text } = inNames(services, undefined, { to: group, fileId: file });
  expect(text(`Send ${file} to ${group}`)).toBe(`Send "tea.txt to Ann" to "Ann' and to 'Bob · Mara"`);
});

test('whatever has a namesake is told from it in a question', async () => {
  const { services, annas, idas, holidays, laptops } = await companyOfNamesakes();
  const offers: string[] = [];
  for (const customer of ['Meyer', 'Weber']) {
    offers.push((await services.files.put(Buffer.from(customer), 'Offer.pdf')).id);
    services.clock.advance(hourMs);
  }
  for (const alike of [annas, idas, holidays, offers, laptops.map(({ id }) => id)]) {
    const { text } = inNames(services, undefined, { to: alike });
    const names = alike.map(text);
    expect(new Set([...alike, ...names]).size, names.join()).toBe(4);
  }
});

function nameOfNothing({ type, anyOf, enum: choices, items }: JsonSchema): unknown {
  const [kind] = [anyOf?.[0]?.type ?? type].flat();
  if (kind === 'array') return items && nameOfNothing(items) && [nameOfNothing(items)];
  return kind === 'string' && !choices && 'gone.4711';
}
