import { humanId, newId } from '../common/ids.ts';
import { mebibyte } from '../common/sizes.ts';
import type { Services } from '../runtime/services.ts';
import { reversibleEffect } from '../runtime/tools/tool-effect.ts';
import { toolsOf } from '../tests/support/call-tool.ts';
import { medianTime, report } from './measure.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const calls = 3000;

export async function run(): Promise<void> {
  await withFolder((data) =>
    withServices(data, async (services) => {
      const agentId = services.agents.create({ name: 'Mara', createdBy: humanId }).id;
      for (let n = 0; n < 10; n++)
        await services.secrets.save({ label: `Key ${n}`, kind: 'api_key', value: newId('key') });
      await measurePipeline(services, agentId);
      await measureOutput(services, agentId);
    }),
  );
}

async function measurePipeline(services: Services, agentId: string): Promise<void> {
  const args = { text: 'Please order more paper for the office.' };
  const call = toolsOf(services, agentId);
  const { runId } = toolsOf(services, agentId).turn;
  const bare = await medianTime(calls, (n) => {
    const callId = `call_${n}`;
    services.runs.item(runId, {
      kind: 'tool_call',
      name: 'echo',
      data: { callId, args },
      idemKey: `${runId}:${callId}`,
    });
    services.runs.item(runId, {
      kind: 'tool_result',
      name: 'echo',
      data: { callId, output: args.text },
      idemKey: `${runId}:${callId}:result`,
    });
  });
  for (const [label, needs] of [
    ['a call through the pipeline', {}],
    ['the same with a question to the gate', { gate: 'commands' }],
  ] as const) {
    services.tools.register({
      name: 'echo',
      description: 'Gives its text back.',
      inputSchema: { type: 'object', properties: { text: { type: 'string' } } },
      category: 'read',
      does: 'reads',
      shows: 'inside',
      needs,
      describe: () => reversibleEffect('Echo'),
      run: ({ text }) => text,
    });
    const value = await medianTime(calls, () => call('echo', args));
    report('ms', { label, value }, { label: 'its two journal writes', value: bare });
  }
}

async function measureOutput(services: Services, agentId: string): Promise<void> {
  const call = toolsOf(services, agentId);
  const peakWhilePrinting = async (size: string) => {
    let peak = 0;
    const look = () => {
      peak = Math.max(peak, process.memoryUsage.rss());
    };
    const timer = setInterval(look, 5);
    const { isError, text } = await call('shell.exec', { command: `yes | head -c ${size}` });
    clearInterval(timer);
    if (isError) throw new Error(text);
    look();
    return peak / mebibyte;
  };
  const baseline = { label: 'one that prints 1 MB', value: await peakWhilePrinting('1M') };
  for (const size of ['100M', '1G']) {
    report(
      'MB',
      {
        label: `peak memory while a command prints ${size.replace(/\D/, ' $&B')}`,
        value: await peakWhilePrinting(size),
      },
      baseline,
    );
  }
}
