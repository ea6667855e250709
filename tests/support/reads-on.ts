import { asObject, tryParseJson } from '../../common/json.ts';
import type { ModelRequest } from '../../fakes/model-server/model-request.ts';
import type { Responder } from '../../fakes/model-server/steps.ts';
import { through } from '../splits/splitting-company.ts';

/** An agent that follows what a cut text says of its rest, and else has nothing to say. */
export function readsOn(): Responder {
  const open: { name: string; args: object }[] = [];
  let last: { name: string; args: object } | undefined;
  return ({ news, results }: ModelRequest) => {
    const said = [news, ...results.map(({ text }) => text)].join('\n');
    for (const [, name = '', args = ''] of said.matchAll(/\b([a-z]+\.[a-z_]+) (\{"[^\n]*?\}) goes on/g))
      open.push({ name, args: asObject(tryParseJson(args)) });
    const [, field, value] = /I go on with (\w+) (\d+)/.exec(said) ?? [];
    if (last && field) open.unshift({ name: last.name, args: { ...last.args, [field]: Number(value) } });
    last = open.shift();
    return last ? through(last.name, { ...last.args }) : 'Read.';
  };
}

/** All that the model has been told so far. */
export function allSaid(requests: ModelRequest[]): string {
  const entries = requests.at(-1)?.entries ?? [];
  return entries.map((entry) => ('text' in entry ? entry.text : '')).join('\n');
}
