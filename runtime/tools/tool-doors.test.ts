import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { JsonObject } from '../../common/json.ts';
import { callMethod } from '../../tests/support/call-method.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { writeFiles } from '../../tests/support/folder-files.ts';
import { readDoors } from '../../tests/support/read-doors.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { settled } from '../../tests/support/test-turns.ts';
import { argumentsFor } from '../../tests/support/tool-arguments.ts';
import { telegramConnectTool } from '../connectors/telegram/telegram-connect-tool.ts';
import { connectTool } from '../devices/tools/connect-tool.ts';
import { builtinToolGroups } from '../start/builtin-tools.ts';
import { privateCompany, privateWords } from './private-company.test-support.ts';
import type { ToolDefinition } from './tool-definition.ts';

// What a call does, and whether it goes through for an agent of another company or PC (what it begins has to end there or with
// the call: see `refusedToGuests`), in a turn for a colleague and for the sender of a mail.
//   yes: unasked, and the tool shows what they may know     asks: the owner is asked first     varies: by the arguments
// A new tool gets its place here before an agent gets it.
const doors = `
does     guest   colleague  mail
reads    yes     yes        yes
    agents.list agents.log agents.split_results agents.templates apps.catalog browser.console
    browser.extract browser.find browser.network browser.screenshot browser.snapshot browser.wait
    calendar.list call.look chat.list chat.notes.read chat.read chat.search decide files.list files.read
    files.search knowledge.find knowledge.open library.find library.open media.listen media.look
    media.search media.transcribe media.view memory.browse models.list modes.list patterns.find
    patterns.load people.list secrets.list spaces.list tasks.list tools.find ui.help web.search
reads    varies  yes        yes
    tools.call
reads    -       yes        yes
    context.fold context.list context.restore vector.embed vector.search
reads    yes     asks       asks
    computer.screenshot computer.ui_tree computer.wait computer.windows phone.devices phone.logcat
    phone.screenshot phone.status phone.ui_tree phone.wait
reads    yes     -          -
    app.status companies.list devices.list memory.read subconscious
adds     yes     yes        yes
    agents.split_tell calendar.meeting call.leave call.say chat.delete chat.edit chat.notes.write
    chat.update media.describe media.image media.music media.segments media.sound media.speak media.video
    spend.note tasks.update
adds     varies  yes        yes
    memory.write tasks.add
adds     -       yes        yes
    agents.split call.invite chat.call chat.create chat.direct chat.send tasks.remind
adds     yes     yes        -
    model.set
adds     yes     varies     varies
    agents.split_merge
adds     yes     -          -
    devices.send_file memory.forget
changes  yes     asks       asks
    accounts.sign_in accounts.update apps.reconnect browser.save_secret browser.save_totp
    computer.sign_in_after_restart files.delete files.write secrets.delete secrets.generate secrets.import
    secrets.save
changes  yes     -          -
    agents.archive agents.create agents.update modes.save skills.install skills.save spaces.save
changes  -       -          -
    app.install
sends    yes     yes        yes
    browser.eval browser.open
sends    yes     varies     varies
    computer.batch
sends    yes     asks       asks
    computer.act computer.click computer.drag computer.enter_input computer.key computer.record_input
    computer.scroll computer.type feedback.report library.publish library.rate phone.apps phone.connect
    phone.disconnect phone.emulator phone.enter_input phone.files phone.install phone.key phone.open
    phone.pair phone.record_input phone.say phone.setting phone.swipe phone.tap phone.type shell.exec
    web.fetch
sends    yes     -          -
    devices.connect secrets.export telegram.connect
varies   yes     yes        yes
    browser.show browser.tabs
varies   yes     yes        asks
    browser.act browser.batch
varies   yes     asks       asks
    calendar.connect`;

// "named": those whom its arguments name; the owner is asked where the turn is not for them.
const reach = `
nobody
    agents.split agents.split_merge agents.split_tell calendar.meeting devices.send_file media.describe
    media.image media.music media.segments media.sound media.speak media.video memory.forget memory.write
    model.set spend.note tasks.remind
named
    call.invite call.leave call.say chat.call chat.create chat.delete chat.direct chat.edit chat.notes.write
    chat.send chat.update tasks.add tasks.update`;

/** They wait for what is not there in a test. */
const idle = ['decide', 'media.speak'];
/** They refuse at once while no page is open. */
const needPage = ['browser.save_secret', 'browser.save_totp'];

test('every tool has a decision for turns for others, and tells them nothing private', {
  timeout: 300_000,
}, async () => {
  const { services, mara, ids, attempts, turns, piasTools, mailTools } = await privateCompany();
  const { workspace } = services.paths;
  writeFiles(workspace, { 'plan.md': 'Tea' });
  // What can't be done asks nobody, so these get more than their schema needs.
  const doable: Record<string, JsonObject> = {
    'computer.drag': { x1: 1, y1: 1, x2: 2, y2: 2 },
    'devices.send_file': { to: 2 },
    'files.delete': { path: join(workspace, 'plan.md') },
    'phone.install': { apk: 'plan.apk' },
    'phone.open': { url: 'https://example.com/' },
    'secrets.delete': { ids: ['divorce'] },
  };
  const { owners, pias } = await turns();
  const sent = ({ system, input, history, tools }: typeof pias) => privateWords([system, input, history, tools]);
  expect(sent(owners)).toEqual(
    expect.arrayContaining(['uiqchat', 'uiqlaptop', 'uiqlawyer', 'uiqmood', 'uiqnote', 'uiqtask']),
  );
  expect(sent(pias)).toEqual([]);

  const late = [telegramConnectTool({} as never), connectTool({} as never)];
  const own = services.tools.specsFor(services.agents.require(mara));
  const tools = new Map([...own, ...builtinToolGroups(), ...late].map((tool) => [tool.name, tool]));
  const leaks: string[] = [];
  const rows = new Map([...tools].map(([name, tool]) => [name, [doesOf(tool), ofGuests(tool)]]));
  for (const call of [piasTools(pias.runId), mailTools()]) {
    for (const [name, tool] of tools) {
      const runs = ![...idle, ...needPage].includes(name) && ['theirs', 'company'].includes(String(tool.shows));
      // What the gate decides about needs no screen, no phone and no network.
      const played = { ...tool, requires: undefined, worksWhen: undefined, run: () => 'ran' };
      if (needPage.includes(name)) delete played.refusedNow;
      services.tools.register(runs ? tool : played);
      const [first = {}, ...more] = argumentsFor(tool, ids);
      rows.get(name)?.push(await decision(call, name, { ...first, ...doable[name] }));
      for (const args of runs ? more : []) await decision(call, name, args);
    }
  }

  async function decision(call: ReturnType<typeof toolsOf>, name: string, args: JsonObject): Promise<string> {
    let asked = false;
    let isDone = false;
    const going = call(name, args).finally(() => {
      isDone = true;
    });
    while (!isDone) {
      for (const { id } of services.security.requests()) {
        asked = true;
        services.security.answer(id, 'decline');
      }
      for (const turn of attempts.splice(0)) void turn.end('<idle/>');
      await settled();
    }
    const { text, isError, ...result } = await going;
    const words = privateWords([text, result]);
    if (words.length > 0) leaks.push(`${name} ${JSON.stringify(args)}: ${words}`);
    if (asked) return 'asks';
    if (isError && /This turn follows what/.test(text)) return '-';
    return text.startsWith('Invalid arguments') ? 'varies' : 'yes';
  }
  expect(leaks).toEqual([]);
  expect(Object.fromEntries([...rows].map(([name, row]) => [name, row.join(' ')]))).toEqual(readDoors(doors));
});

test("a colleague's page and the tools of a turn for them list the same", async () => {
  const { services, pia, turns, piasTools } = await privateCompany();
  const call = piasTools((await turns()).pias.runId);
  for (const list of ['agents.list', 'spaces.list', 'people.list'] as const) {
    const shown: { name: string }[] = await callMethod(services, list, {}, pia.scope);
    const told: { name: string }[] = JSON.parse((await call(list)).text);
    expect([list, told.map(({ name }) => name)]).toEqual([list, shown.map(({ name }) => name)]);
  }
});

test('no tool asks anything on the web unless the gate hears of it', async () => {
  const { services, mara, ben, chat } = await testCompany();
  const reached = new Set<string>();
  let calling = '';
  vi.stubGlobal('fetch', async () => {
    reached.add(calling);
    throw new Error('No network here.');
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const call = toolsOf(services, mara);
  const ids = { id: ben, agent: ben, chat: chat([mara]) };
  const unasked = builtinToolGroups().filter(({ needs: { web, gate, more } }) => !web && !gate && !more);
  for (const tool of unasked.filter(({ name }) => !idle.includes(name))) {
    calling = tool.name;
    for (const args of argumentsFor(tool, ids)) await call(calling, args);
  }
  expect([...reached]).toEqual([]);
});

function ofGuests({ refusedToGuests }: ToolDefinition): string {
  if (typeof refusedToGuests === 'function') return 'varies';
  return refusedToGuests ? '-' : 'yes';
}

function doesOf({ does }: ToolDefinition): string {
  return typeof does === 'string' ? does : 'varies';
}

test('every tool that adds something says whom it hands words or files to, beside the owner and agents', () => {
  const reachOf = ({ reaches }: ToolDefinition) => (typeof reaches === 'function' ? 'named' : (reaches ?? 'anybody'));
  const adding = builtinToolGroups().filter(({ does }) => does === 'adds');
  expect(Object.fromEntries(adding.map((tool) => [tool.name, reachOf(tool)]))).toEqual(readDoors(reach));
});
