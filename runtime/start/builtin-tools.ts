import { browserTools, showBrowserTool } from '../browser/tools/browser-tools.ts';
import { fetchTool } from '../browser/web/fetch-tool.ts';
import { searchTool } from '../browser/web/search-tool.ts';
import { connectCalendarTool } from '../calendar/tools/connect-tool.ts';
import { listCalendarTool } from '../calendar/tools/list-tool.ts';
import { meetingTool } from '../calendar/tools/meeting-tool.ts';
import { callTools } from '../calls/tools/call-tools.ts';
import { listCompaniesTool } from '../companies/tools/companies-tool.ts';
import { computerTools } from '../computer/tools/computer-tools.ts';
import { signInAfterRestartTool } from '../computer/windows/sign-in/sign-in-tool.ts';
import { catalogTool } from '../connectors/tools/catalog-tool.ts';
import { reconnectTool } from '../connectors/tools/reconnect-tool.ts';
import { sendFileTool } from '../devices/files/send-file-tool.ts';
import { listDevicesTool } from '../devices/tools/list-devices-tool.ts';
import { reportTool } from '../feedback/tool/report-tool.ts';
import { generationTools } from '../media/making/tools/generation-tools.ts';
import { mediaTools } from '../media/tools/media-tools.ts';
import { subconsciousTool } from '../memory/companion/subconscious-tool.ts';
import { findKnowledgeTool, openKnowledgeTool } from '../memory/tools/knowledge-tools.ts';
import { openLibraryTool, rateLibraryTool } from '../memory/tools/library/entry-tools.ts';
import { findLibraryTool } from '../memory/tools/library/find-library-tool.ts';
import { publishLibraryTool } from '../memory/tools/library/publish-library-tool.ts';
import { browseMemoryTool, forgetMemoryTool, readMemoryTool } from '../memory/tools/memory-tools.ts';
import { writeMemoryTool } from '../memory/tools/write-memory-tool.ts';
import { vectorEmbedTool } from '../memory/vectors/tools/vector-embed-tool.ts';
import { vectorSearchTool } from '../memory/vectors/tools/vector-search-tool.ts';
import { signInTool } from '../models/tools/accounts/sign-in-tool.ts';
import { updateAccountTool } from '../models/tools/accounts/update-account-tool.ts';
import { decideTool } from '../models/tools/decide/decide-tool.ts';
import { listModelsTool } from '../models/tools/list/list-models-tool.ts';
import { listModesTool, saveModeTool } from '../models/tools/mode-tools.ts';
import { noteSpendTool } from '../models/tools/note-spend-tool.ts';
import { setModelTool } from '../models/tools/set/set-model-tool.ts';
import { archiveAgentTool, createAgentTool, templatesTool } from '../org/agents/tools/hiring-tools.ts';
import { listAgentsTool } from '../org/agents/tools/list-tool.ts';
import { agentLogTool } from '../org/agents/tools/log/log-tool.ts';
import { listPeopleTool } from '../org/agents/tools/people-tool.ts';
import { updateAgentTool } from '../org/agents/tools/update-tool.ts';
import { chatTools } from '../org/chats/tools/chat-tools.ts';
import { readNotesTool, writeNotesTool } from '../org/chats/tools/notes-tools.ts';
import { listSpacesTool, saveSpaceTool } from '../org/spaces/tools/space-tools.ts';
import { phoneTools } from '../phone-use/tools/phone-tools.ts';
import { uiHelpTool } from '../prompts/help/ui-help-tool.ts';
import { installSkillTool } from '../prompts/skills/tools/install-skill-tool.ts';
import { saveSkillTool } from '../prompts/skills/tools/save-skill-tool.ts';
import { appStatusTool } from '../prompts/status/app-status-tool.ts';
import { deleteSecretsTool } from '../security/secrets/tools/delete-secrets-tool.ts';
import { exportSecretsTool } from '../security/secrets/tools/export-secrets-tool.ts';
import { generateSecretTool } from '../security/secrets/tools/generate-secret-tool.ts';
import { importSecretsTool } from '../security/secrets/tools/import-secrets-tool.ts';
import { listSecretsTool } from '../security/secrets/tools/list-secrets-tool.ts';
import { saveSecretTool } from '../security/secrets/tools/save-secret-tool.ts';
import { splitMergeTool } from '../splits/tools/split-merge-tool.ts';
import { splitResultsTool } from '../splits/tools/split-results-tool.ts';
import { splitTool } from '../splits/tools/split-tool.ts';
import { splitTellTool } from '../splits/tools/tell/split-tell-tool.ts';
import { addTaskTool } from '../tasks/tools/add-tool.ts';
import { listTasksTool } from '../tasks/tools/list-tool.ts';
import { remindTool } from '../tasks/tools/remind-tool.ts';
import { updateTaskTool } from '../tasks/tools/update-tool.ts';
import { deleteFilesTool } from '../tools/files/delete-files-tool.ts';
import { listFilesTool } from '../tools/files/list-files-tool.ts';
import { readFileTool } from '../tools/files/read-file-tool.ts';
import { searchFilesTool } from '../tools/files/search-files-tool.ts';
import { writeFileTool } from '../tools/files/write-file-tool.ts';
import { installTool } from '../tools/install-tool.ts';
import { shellTool } from '../tools/shell/shell-tool.ts';
import { callThroughTool } from '../tools/surface/call-through-tool.ts';
import { findTool } from '../tools/surface/find-tool.ts';
import type { ToolDefinition } from '../tools/tool-definition.ts';
import type { ToolRegistry } from '../tools/tool-registry.ts';
import { foldTool } from '../turns/ledger/tools/fold-tool.ts';
import { listContextTool } from '../turns/ledger/tools/list-context-tool.ts';
import { restoreTool } from '../turns/ledger/tools/restore-tool.ts';

/** The built-in tools, group by group, in the order in which agents are shown them. A comment holds a group's place. */
export function builtinToolGroups(): ToolDefinition[] {
  return [
    // chat
    ...chatTools,
    ...callTools,
    // tasks
    addTaskTool,
    updateTaskTool,
    listTasksTool,
    remindTool,
    // memory
    browseMemoryTool,
    readMemoryTool,
    writeMemoryTool,
    forgetMemoryTool,
    // agents, hiring, agent log
    listAgentsTool,
    updateAgentTool,
    templatesTool,
    createAgentTool,
    archiveAgentTool,
    agentLogTool,
    // skills
    saveSkillTool,
    installSkillTool,
    // files and shell, web
    readFileTool,
    writeFileTool,
    listFilesTool,
    searchFilesTool,
    deleteFilesTool,
    shellTool,
    searchTool,
    fetchTool,
    // feedback
    reportTool,
    // media
    ...mediaTools,
    ...generationTools,
    // secrets
    listSecretsTool,
    saveSecretTool,
    generateSecretTool,
    importSecretsTool,
    exportSecretsTool,
    deleteSecretsTool,
    // spaces
    listSpacesTool,
    saveSpaceTool,
    appStatusTool,
    // models
    listModelsTool,
    setModelTool,
    uiHelpTool,
    // modes
    listModesTool,
    saveModeTool,
    // decisions
    decideTool,
    // split merge
    splitMergeTool,
    // knowledge
    findKnowledgeTool,
    openKnowledgeTool,
    // chat notes
    readNotesTool,
    writeNotesTool,
    // calendar
    listCalendarTool,
    connectCalendarTool,
    meetingTool,
    // people
    listPeopleTool,
    // browser show
    showBrowserTool,
    // accounts
    signInTool,
    updateAccountTool,
    // companion
    subconsciousTool,
    // tool surface
    findTool,
    callThroughTool,
    listCompaniesTool,
    // splits
    splitTool,
    splitTellTool,
    splitResultsTool,
    // vectors
    vectorEmbedTool,
    vectorSearchTool,
    // context
    foldTool,
    listContextTool,
    restoreTool,
    // spend
    noteSpendTool,
    // library
    findLibraryTool,
    openLibraryTool,
    publishLibraryTool,
    rateLibraryTool,
    // install
    installTool,
    // devices
    listDevicesTool,
    sendFileTool,
    // agents' browsers
    ...browserTools,
    // this PC's screen
    ...computerTools,
    signInAfterRestartTool,
    // phones
    ...phoneTools,
    // calls
    // connected apps
    catalogTool,
    reconnectTool,
  ];
}

export function registerBuiltinTools(registry: ToolRegistry): ToolRegistry {
  for (const tool of builtinToolGroups()) registry.register(tool);
  return registry;
}
