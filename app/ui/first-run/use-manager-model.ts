import { topManager } from '../../../common/org/top-manager.ts';
import { useLoad } from '../controls/hooks/use-load.ts';
import { modelList } from '../data/models.ts';
import { agentList } from '../data/organisation.ts';
import { settingsValue } from '../data/settings.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';

/** The name of the model that the Manager would answer with now. */
export function useManagerModel(): string | undefined {
  const agentId = topManager(agentList.value)?.id;
  const models = modelList.value;
  const { data } = useLoad(
    async () => (agentId && canCall('routing.preview') ? rpc.call('routing.preview', { agentId }) : undefined),
    [agentId, models, settingsValue.value?.routing.allowPaidFallback],
  );
  return data && (models.find(({ id }) => id === data.modelId)?.name ?? data.modelId);
}
