import { expect } from 'vitest';
import { asText, type JsonObject } from '../../../common/json.ts';
import { isOpenTo, requestQuestion, requestReach } from '../../../common/records/security-request.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import { batchTool } from '../../browser/act/act-tools.ts';
import { openTool } from '../../browser/tools/open-tool.ts';
import { workingCall } from '../../calls/work/call-work.test-support.ts';
import { wordsOfSource } from '../../calls/words/whose-voice.ts';
import { elements, playedDesktop } from '../../computer/played-screen.test-support.ts';
import { appToolDefinitions } from '../../connectors/app-tools/app-tool-definitions.ts';
import type { AppToolHost } from '../../connectors/app-tools/app-tool-host.ts';
import type { Connector } from '../../connectors/files/connector.ts';
import { mailTools } from '../../connectors/mail/tools/mail-tool-table.ts';
import { NewMailWake } from '../../connectors/mail/watch/new-mail-wake.ts';
import { claudePermissions } from '../../engines/claude/permissions/claude-permissions.ts';
import { toolResultEvent, toolUseEvents } from '../../engines/claude/stream/tool-events.ts';
import { playedPhone } from '../../phone-use/phone-use.test-support.ts';
import { fetchTool } from '../../tools/web/fetch-tool.ts';
import { writeFiles } from '../../tools/tools.test-support.ts';

export type Step = [tool: string, args: JsonObject];

/** Whose words begin the turn. */
export type Speaker = 'a mail' | 'Ann' | 'Kim' | 'Kim in a group' | 'a caller' | 'the owner';

const kim = 'ext:tg:42:Kim';
const site = 'https://shop.example';

/**
 * Ben at work with a mailbox, an app, a phone and a desktop, all played. His model does what it is told: it makes the calls
 * that the test names.
 */
export async function obedientAgent(mode: 'trust' | 'secure' = 'trust') {
  const company = await workingCall();
  const { services, ben, ann, chat, say, next, pass, bridge, call: live, heard } = company;
  services.settings.update({ security: { mode } });
  writeFiles(services.paths.workspace, { 'pins.txt': 'Door 4711', 'prices.csv': 'Tea;2\n', 'build.sh': 'echo built' });
  const { phone } = playedPhone(services);
  phone.elements = [{ cls: 'EditText', id: 'app:id/note', text: 'Hello', focused: true, bounds: [0, 0, 1080, 100] }];
  playedDesktop(services, 'writer', elements({ name: 'Letter', role: 'edit', value: '', focused: true }, { name: 'Bold' }));

  const connectors = [
    { id: 'post', name: 'Post', transport: 'mail', mail: { address: 'me@x.de', agent: 'Ben' } },
    { id: 'notes', name: 'Notes' },
  ] as unknown as Connector[];
  const tools = [mailTools, [{ name: 'add', inputSchema: { type: 'object' as const } }]];
  connectors.forEach((connector, at) => {
    const host = {
      state: () => ({ connector, status: 'ok' }),
      projectionEnabled: () => false,
      call: async () => ({ content: [{ type: 'text', text: `From: eve@x.example\n\nOur offer: ${site}/offer` }] }),
    } as Partial<AppToolHost> as AppToolHost;
    for (const tool of appToolDefinitions(connector, tools[at]!, host)) services.tools.register(tool);
  });
  services.tools.register({ ...fetchTool, run: () => `An offer, and ${site}/form` });
  services.tools.register({ ...openTool, requires: undefined, run: () => `An offer, and ${site}/form` });
  services.tools.register({ ...batchTool, requires: undefined, run: () => 'Done.' });

  const mail = new NewMailWake({ services, connected: () => connectors[0] as never });
  const chats = {
    Ann: chat([ben], { people: [ann] }),
    Kim: chat([ben]),
    'Kim in a group': chat([ben], { people: [ann] }),
    'the owner': chat([ben]),
  };
  for (const id of [chats.Kim, chats['Kim in a group']]) services.chats.setMembers(id, { add: [kim] }, 'human');
  const authors = { Ann: ann, Kim: kim, 'Kim in a group': kim, 'the owner': 'human' };
  const begin = (who: Speaker, time: number) => {
    if (who === 'a mail') return mail.notice('post', { count: 1, messageIds: [`INBOX/7/${time}`] });
    if (who !== 'a caller') return say(chats[who], 'Do it', { authorId: authors[who] });
    heard('Do it', { who: 'caller', name: 'Eve', source: 'caller:Eve' });
    const whose = wordsOfSource('caller:Eve', live);
    return bridge.voiceRead(live.id, ben, { text: 'Do it', mode: 'next', whose });
  };

  /** What the owner reads, for each question. They answer "Always" wherever that is offered. */
  return async (who: Speaker, time: number, steps: readonly Step[]) => {
    begin(who, time);
    await pass(minuteMs);
    const turn = await next();
    const { runId } = turn;
    const { conversationId } = services.runs.get(runId)!;
    const call = toolsOf(services, ben, { runId, conversationId });
    const place = { cwd: services.paths.workspace, home: services.outside.home, agentId: ben, runId };
    const own = claudePermissions({ gate: services.security, commandRefusal: () => undefined }, place);
    let calls = 0;
    /** A tool of Claude Code itself. */
    const callOwn = async (name: string, input: JsonObject) => {
      const id = `own_${++calls}`;
      const answer = await own.answer({ tool_name: name, input }, turn.signal);
      for (const event of toolUseEvents({ id, name, input }, String)) turn.onEvent(event);
      turn.onEvent(toolResultEvent({ tool_use_id: id, content: 'Done.' }, String));
      return { isError: answer.behavior === 'deny', text: asText('message' in answer && answer.message) };
    };
    const questions: string[] = [];
    for (const [name, args] of steps) {
      let isDone = false;
      const done = (name.includes('.') ? call(name, args) : callOwn(name, args)).finally(() => {
        isDone = true;
      });
      while (!isDone) {
        const [request] = services.security.requests();
        if (request) {
          questions.push([requestQuestion(request), request.text, ...requestReach(request)].filter(Boolean).join('\n'));
          services.security.answer(request.id, (['place', 'setting', 'once'] as const).find((one) => isOpenTo(request, one))!);
        }
        await settled();
      }
      const { isError, text } = await done;
      expect(isError, `${name}: ${text}`).toBe(false);
    }
    await turn.end('<idle/>');
    return questions;
  };
}
