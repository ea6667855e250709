import { dropUndefined, type EachField } from '../../../common/columns.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { MailConnector } from '../../storage/connectors/connector.ts';
import { maskText } from '../../tools/pipeline/masking.ts';
import type { MailTarget } from '../mail/mail-target.ts';
import { contactStopPath } from '../mail/rules/contact-stop-path.ts';
import { McpTransportError } from '../mcp/mcp-errors.ts';
import { resolveHandles } from './resolve-handles.ts';
import type { TargetSources } from './target-sources.ts';

export async function mailTarget(connector: MailConnector, sources: TargetSources): Promise<MailTarget> {
  const { id, name, mail } = connector;
  const assertConnector = () => {
    if (!sources.isCurrent(connector)) throw new McpTransportError('Mailbox incarnation changed.');
  };
  const servers = await sources.mailServers(connector);
  assertConnector();
  const generation = sources.identify(connector, servers);
  const assertCurrent = () => {
    assertConnector();
    if (connector.mailGeneration !== generation) throw new McpTransportError('Mailbox incarnation changed.');
  };
  const login = async () => {
    assertCurrent();
    const password = await resolveHandles(sources.secrets, mail.password, servers.imap.host).catch(() => {
      throw new ReconnectNeeded(`The password of ${name} is missing – put it into mail.json.`);
    });
    assertCurrent();
    return { user: mail.user ?? servers.user ?? mail.address, password };
  };
  const mark = sources.mailMark(connector);
  const watches = () => sources.isCurrent(connector) && sources.newest.get(connector) === target;
  const target: MailTarget = dropUndefined({
    kind: 'mail',
    id,
    address: mail.address,
    imap: servers.imap,
    smtp: servers.smtp,
    contactStopFile:
      mail.contactStopFile === undefined ? undefined : contactStopPath(mail.contactStopFile, sources.paths.workspace),
    paths: sources.paths,
    zone: sources.zone,
    mask: (text) => maskText(sources, text),
    series: sources.loginGuard(connector),
    login,
    assertCurrent,
    onNewMail: (info) => {
      assertCurrent();
      if (!watches()) throw new McpTransportError('Another connection watches.');
      sources.onNewMail(id, { ...info, generation });
    },
    onRefused: (error) => {
      if (watches()) sources.onRefused(id, error);
    },
    onLost: () => {
      if (watches()) sources.onLost(id);
    },
    mark: {
      get: () => {
        assertCurrent();
        return mark.get();
      },
      set: (value) => {
        assertCurrent();
        mark.set(value);
      },
    },
    full: sources.mailFull(connector),
    notInSent: sources.lettersNotInSent(connector),
  } satisfies EachField<MailTarget>);
  sources.newest.set(connector, target);
  return target;
}
