// Whom a call of an app writes to, and whether a mailbox has written to them before.
import { asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { Addressee } from '../../tools/tool-effect.ts';
import { parseAddresses } from '../mail/mime/mail-address.ts';
import type { AppTool } from './app-tool.ts';

const mailArgs = ['to', 'cc', 'bcc'];
const address = /^(?:[^<>@]*<)?[^\s<>@]+@[^\s<>@]+>?$/;

/** Of an app whose arguments nobody knows, each that is an address or a list of some. The agent may call them anything. */
export function addresseesIn({ connector }: AppTool, args: JsonObject): Addressee[] {
  const isMail = connector.transport === 'mail';
  const texts = isMail ? mailArgs.flatMap((name) => textsIn(args[name])) : textsIn(args).filter(isAddresses);
  return texts.flatMap((text) => parseAddresses(text).map((one) => ({ address: one.address })));
}

/** The folder of sent mail has whatever went out from there, by whomever. */
export async function lettersWith({ connector, host }: AppTool, who: string, signal: AbortSignal) {
  const people = async (side: 'from' | 'to', args: JsonObject) => {
    const found = await host
      .call(connector, 'search', { ...args, [side]: who, limit: 50 }, signal)
      .catch(() => undefined);
    const messages = asObjects(asObject(found?.structuredContent).messages);
    return messages.flatMap((message) => parseAddresses(asText(message[side])));
  };
  const [from, to] = await Promise.all([people('from', {}), people('to', { folder: 'sent' })]);
  return { from, to };
}

function isAddresses(text: string): boolean {
  return text.split(/[,;]/).every((part) => address.test(part.trim()));
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return Array.isArray(value) || isPlainObject(value) ? Object.values(value).flatMap(textsIn) : [];
}
