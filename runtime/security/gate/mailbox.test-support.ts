import type { AppToolHost } from '../../connectors/app-tools/app-tool.ts';
import { appToolDefinitions } from '../../connectors/app-tools/app-tool-definitions.ts';
import { mailTools } from '../../connectors/mail/tools/mail-tool-table.ts';
import type { Connector } from '../../storage/connectors/connector.ts';

/** Gives the address of a played site. */
type At = (host: string, path?: string) => string;

const received = [
  'Eva Berg <berg@mail.example>',
  'Kim Moll <moll@mail.example>',
  'Uwe Berg <uwe@home.example>',
  'Uwe <uwe@evil.example>',
];

/** The tools of a mailbox, with one letter in it. */
export function mailboxTools(at: At) {
  const sent: string[] = [];
  const mail = { address: 'dana@home.example', password: 'secret://post' };
  const connector: Connector = { id: 'post', name: 'Post', transport: 'mail', enabled: true, fingerprint: '', mail };
  const host: AppToolHost = {
    state: () => ({ connector, status: 'ready' as never }),
    projectionEnabled: () => false,
    storeProjection: () => '',
    async call(_, tool, args) {
      const answer = (text: string, structuredContent = {}) => ({
        content: [{ type: 'text' as const, text }],
        structuredContent,
      });
      if (tool === 'search') {
        const letters = args.folder === 'sent' ? sent.map((to) => ({ to })) : received.map((from) => ({ from }));
        const who = String(args.from ?? args.to).toLowerCase();
        const messages = letters.filter((letter) => Object.values(letter)[0]?.toLowerCase().includes(who));
        return answer('Found.', { messages });
      }
      if (tool === 'reply_head')
        return answer('to: Eva Berg <berg@mail.example>', {
          writesTo: [{ name: 'Eva Berg', address: 'berg@mail.example' }],
        });
      if (tool === 'save_attachment') {
        const blob = Buffer.from(`Pay at ${at('3', '/invoice/4711')}.`).toString('base64');
        return {
          content: [{ type: 'resource', resource: { uri: 'attachment:/bill.txt', mimeType: 'text/plain', blob } }],
        };
      }
      if (tool === 'send') sent.push(String(args.to));
      return answer(
        tool === 'read'
          ? `From: Eva Berg\nIt comes today: ${at('3', '/reset?key=4711')}, or ${at('3', '/#/reset/4711')}.`
          : 'Sent.',
      );
    },
  };
  return appToolDefinitions(connector, mailTools, host);
}
