import { asNumber, asObject, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../../common/json.ts';

export interface StreamedCall {
  id: string;
  name: string;
  arguments: string;
  /** What the service hung on the call. */
  extra?: JsonObject;
}

/**
 * Puts the streamed pieces of calls together. Services number them alike or not at all, and repeat a call's id and name
 * in its later pieces or leave them out.
 */
export class StreamedCalls {
  /** In the order in which they began. */
  readonly all: (StreamedCall & { index?: number })[] = [];

  add(piece: JsonObject): void {
    const { name, arguments: args } = asObject(piece.function);
    const news = { id: asText(piece.id).trim(), name: asText(name).trim(), arguments: asText(args) };
    const index = asNumber(piece.index);
    const open = index === undefined ? this.all.at(-1) : this.all.findLast((call) => call.index === index);
    const call = open && !beginsAnew(open, news) ? open : { id: '', name: '', arguments: '', index };
    if (call !== open) this.all.push(call);
    call.id ||= news.id;
    call.name ||= news.name;
    call.arguments += news.arguments;
    if (isPlainObject(piece.extra_content)) call.extra = piece.extra_content;
  }
}

function beginsAnew(open: StreamedCall, { id, name, arguments: args }: StreamedCall): boolean {
  if (!id && !name) return false;
  const isOther =
    (id !== '' && open.id !== '' && id !== open.id) || (name !== '' && open.name !== '' && name !== open.name);
  if (!open.arguments) return isOther && name !== '';
  if (!open.arguments.trimEnd().endsWith('}') || tryParseJson(open.arguments) === undefined) return false;
  return args.trimStart().startsWith('{') || (isOther && name !== '');
}
