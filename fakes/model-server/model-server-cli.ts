// Starts the model server for work by hand: npm run model-server -- [--port 8099] [--key K] [--model M]… [--pace 30]
import { parseArgs } from 'node:util';
import { brief } from '../../common/text/cut-text.ts';
import { ModelServer } from './model-server.ts';

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: '8099' },
    key: { type: 'string', multiple: true, default: [] },
    model: { type: 'string', multiple: true },
    pace: { type: 'string', default: '30' },
    context: { type: 'string' },
  },
});

const server = await ModelServer.start({
  port: Number(values.port),
  keys: values.key,
  models: values.model,
  paceMs: Number(values.pace),
  contextTokens: values.context ? Number(values.context) : undefined,
  respond({ wire, model, news, results }) {
    console.log(`${wire} · ${model} · ${results.length} tool results · ${brief(news.slice(-200), 120)}`);
    return undefined;
  },
});
console.log(`Model server at ${server.baseUrl} (${server.key ? 'with a key' : 'no key needed'})`);
console.log('It echoes, and obeys [[tool:name {…}]], [[limit]], [[fail]] and [[status:401]].');
