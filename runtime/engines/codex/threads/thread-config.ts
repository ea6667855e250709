import type { JsonObject } from '../../../../common/json.ts';
import type { FileScope } from '../../../security/gate/file-scope.ts';
import { disabledFeatures, shellFeatures, switchedOff, toolFeatures } from '../app-server/features.ts';
import { codexSearchMode } from './search-mode.ts';

function codexFeatureConfig(off: readonly string[], webSearch: 'disabled' | 'live' = 'disabled') {
  // A thread's features replace those of the launch, so these are all named again.
  const features: Record<string, boolean> = {
    ...switchedOff([...off, ...disabledFeatures]),
    step_model_switching: true,
  };
  return {
    features,
    include_permissions_instructions: false,
    include_apps_instructions: false,
    include_collaboration_mode_instructions: false,
    include_environment_context: false,
    web_search: webSearch,
    apps: { _default: { enabled: false } },
    skills: { include_instructions: false, bundled: { enabled: false } },
    agents: { enabled: false },
    tools: { experimental_request_user_input: { enabled: false } },
  };
}

const keptForWork = ['view_image', 'image_generation'];

export function workConfig() {
  const off = toolFeatures.filter((name) => !keptForWork.includes(name));
  return { ...codexFeatureConfig([...off, ...shellFeatures], 'live'), model_auto_compact_token_limit: 250_000 };
}

export function helperConfig() {
  return codexFeatureConfig(toolFeatures);
}

export function imageConfig() {
  const config = helperConfig();
  return { ...config, features: { ...config.features, image_generation: true } };
}

/** Codex never asks before it looks at a picture or searches the web, so a tool is off where the gate might ask. */
export function guardConfig(scope: FileScope): JsonObject {
  return {
    // Image generation reads the pictures that it is told to start from.
    ...(scope.read !== 'all' && { features: switchedOff(keptForWork) }),
    web_search: codexSearchMode(scope),
  };
}
