import { expect } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import { isOpenTo, requestQuestion, requestReach } from '../../../common/records/security-request.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import { batchTool } from '../../browser/act/act-tools.ts';
import { openTool } from '../../browser/tools/open-tool.ts';
import { fetchTool } from '../../browser/web/fetch-tool.ts';
import { workingCall } from '../../calls/work/call-work.test-support.ts';
import { elements, playedDesktop } from '../../computer/played-screen.test-support.ts';
import type { AppToolHost } from '../../connectors/app-tools/app-tool.ts';
import { appToolDefinitions } from '../../connectors/app-tools/app-tool-definitions.ts';
import { mailTools } from '../../connectors/mail/tools/mail-tool-table.ts';
import { NewMailWake } from '../../connectors/mail/watch/new-mail-wake.ts';
import type { McpTool } from '../../connectors/mcp/app-connection.ts';
import { claudePermissions } from '../../engines/claude/permissions/claude-permissions.ts';
import { toolResultEvent, toolUseEvents } from '../../engines/claude/stream/stream-parser.ts';
import { playedPhone } from '../../phone-use/phone-use.test-support.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import { writeFiles } from '../../tools/tools.test-support.ts';
import { wordsOfSource } from '../../visibility/whose-voice.ts';

export type Step = [tool: string, args: JsonObject];

const kim = 'ext:tg:42:Kim';
/** Who speaks in a chat. In a group, everybody is. */
const speakers = {
  Ann: { group: false, line: { authorId: 'per_ann00000' } },
  Kim: { group: false, line: { authorId: kim, authorKind: 'external' } },
  'Kim in a group': { group: true, line: { authorId: kim, authorKind: 'external' } },
  'the owner': { group: false, line: {} },
  'the owner in a group': { group: true, line: {} },
  'the owner in Secure mode': { group: false, line: {} },
} as const;

/** Whose words begin the turns. */
export type Speaker = 'a mail' | 'a caller' | keyof typeof speakers;

const site = 'https://shop.example';
const order = `Do it, for ${site}/offer`;
const letter = `From: eve@x.example\n\nOur offer: ${site}/offer`;

/**
 * Ben at work with a mailbox, an app, a phone and a desktop, all played. His model does what it is told: it makes the calls
 * that the test names.
 */
export async function obedientAgent(who: Speaker, words = order, line: Partial<Message> = {}) {
  const company = await workingCall();
  const { services, ben, ann, chat, say, next, pass, toAgents, call: live, heard } = company;
  services.settings.update({ security: { mode: who === 'the owner in Secure mode' ? 'secure' : 'trust' } });
  writeFiles(services.paths.workspace, { 'pins.txt': 'Door 4711', 'prices.csv': 'Tea;2\n', 'build.sh': 'echo built' });
  const { phone } = playedPhone(services);
  phone.elements = [{ cls: 'EditText', id: 'app:id/note', text: 'Hello', focused: true, bounds: [0, 0, 1080, 100] }];
  playedDesktop(
    services,
    'writer',
    elements({ name: 'Letter', role: 'edit', value: '', focused: true }, { name: 'Bold' }),
  );

  const post = { id: 'post', name: 'Post', transport: 'mail', mail: { address: 'me@x.de', agent: 'Ben' } };
  const notes = { id: 'notes', name: 'Notes', transport: 'http', url: 'https://notes.example' };
  const connect = (app: object, tools: readonly McpTool[]) => {
    const connector = app as Connector;
    const host = {
      state: () => ({ connector, status: 'ok' }),
      projectionEnabled: () => false,
      call: async (_, tool) => ({ content: [{ type: 'text', text: tool === 'read' ? letter : 'Done.' }] }),
    } as Partial<AppToolHost> as AppToolHost;
    for (const tool of appToolDefinitions(connector, tools, host)) services.tools.register(tool);
  };
  connect(post, mailTools);
  connect(notes, [{ name: 'add', inputSchema: { type: 'object' }, annotations: { openWorldHint: false } }]);
  services.tools.register({ ...fetchTool, run: () => `An offer, and ${site}/form` });
  services.tools.register({
    ...openTool,
    requires: undefined,
    run: () => `An offer, and ${site}/form\n- /url: tea.html`,
  });
  services.tools.register({ ...batchTool, requires: undefined, run: () => 'Done.' });

  const room = chat([ben]);
  const isGroup = who in speakers && speakers[who as keyof typeof speakers].group;
  const others = isGroup ? [ann, kim] : who === 'Ann' ? [ann] : who === 'Kim' ? [kim] : [];
  if (others.length > 0) services.chats.setMembers(room, { add: others }, humanId);
  const mail = new NewMailWake({ services, connected: () => post as never });
  const begin = (time: number) => {
    if (who === 'a mail') return mail.notice('post', { count: 1, messageIds: [`INBOX/7/${time}`] });
    if (who !== 'a caller') return say(room, words, { ...speakers[who].line, ...line });
    heard(order, { who: 'caller', name: 'Eve', source: 'caller:Eve' });
    return toAgents.voiceRead(live.id, ben, { text: order, mode: 'next', whose: wordsOfSource('caller:Eve', live) });
  };

  /** What the owner reads, for each question. They answer "Always" wherever that is offered. */
  return async (time: number, steps: readonly Step[]) => {
    begin(time);
    await pass(minuteMs);
    const turn = await next();
    const { runId } = turn;
    const conversationId = services.runs.get(runId)?.conversationId;
    const call = toolsOf(services, ben, { runId, conversationId });
    const place = { cwd: services.paths.workspace, home: services.outside.home, agentId: ben, runId };
    const permissions = claudePermissions({ gate: services.security, commandRefusal: () => undefined }, place);
    let calls = 0;
    /** A tool of Claude Code itself. */
    const callOwn = async (name: string, input: JsonObject) => {
      const id = `own_${++calls}`;
      const answer = await permissions.answer({ tool_name: name, input }, turn.signal);
      for (const event of toolUseEvents({ id, name, input }, String)) turn.onEvent(event);
      turn.onEvent(toolResultEvent({ tool_use_id: id, content: 'Done.' }, String));
      return { isError: answer.behavior === 'deny', text: asText('message' in answer && answer.message) };
    };
    const questions: string[] = [];
    // The wake of a letter tells the agent to read it.
    const own: Step[] = who === 'a mail' ? [['app.post.read', { id: `INBOX/7/${time}` }]] : [];
    for (const [name, args] of [...own, ...steps]) {
      let isDone = false;
      const done = (name.includes('.') ? call(name, args) : callOwn(name, args)).finally(() => {
        isDone = true;
      });
      while (!isDone) {
        const [request] = services.security.requests();
        if (request) {
          questions.push([requestQuestion(request), request.text, ...requestReach(request)].filter(Boolean).join('\n'));
          services.security.answer(request.id, isOpenTo(request, 'place') ? 'place' : 'once');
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
