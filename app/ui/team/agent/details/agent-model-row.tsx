import { useRef } from 'preact/hooks';
import { asNumber, asText } from '../../../../../common/json.ts';
import type { Agent } from '../../../../../common/records/agent.ts';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { AgentModelPicker } from '../../../conversation/chat-view/message-list/message-row/agent-model-picker.tsx';
import { useOnThisPc } from '../../../data/company-pcs.ts';
import { modelNames } from '../../../data/model-names.ts';
import { modelList, modelName } from '../../../data/models.ts';
import { mainRunOf } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import type { ModelFacts } from '../model-facts.ts';
import { modelFactsText } from '../model-facts.ts';

export function AgentModelRow({ agent, readOnly }: { agent: Agent; readOnly: boolean }) {
  const run = mainRunOf(agent.id);
  const lastLive = useRef<ModelFacts | undefined>(undefined);
  if (run?.model) lastLive.current = run;
  const { data: lastStored, loading, error } = useLoad(() => lastModelOf(agent.id), [agent.id]);
  const unknown = loading || error !== undefined;
  const facts = lastLive.current ?? lastStored;
  const label = run && !run.model ? 'Choosing a model' : modelFactsText(facts ?? {}) || (unknown ? '–' : 'Auto');
  const onThisPc = useOnThisPc();
  const pin = asText(agent.modelPolicy?.pin);
  const state = run ? 'Working now' : facts ? `Its last turn${onThisPc}` : unknown ? '' : 'Chosen when it works';
  const hint =
    pin && pin !== 'auto' && pin !== facts?.model
      ? `${modelNames(modelList.value).get(pin) ?? modelName(pin)} from its next context`
      : state;
  return (
    <SettingsRow label="Model" hint={hint}>
      {readOnly ? <span title={label}>{label}</span> : <AgentModelPicker agent={agent} label={label} title={label} />}
    </SettingsRow>
  );
}

async function lastModelOf(id: string): Promise<ModelFacts | undefined> {
  const runs = canCall('agents.runs') ? await rpc.call('agents.runs', { id, limit: 5 }) : [];
  const { model, effort, route } = runs.find((run) => run.model) ?? {};
  if (!model) return undefined;
  return { model, effort, temperature: asNumber(route?.temperature), temperatureSent: route?.temperatureSent === true };
}
