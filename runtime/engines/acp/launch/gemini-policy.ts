/**
 * By itself Gemini CLI reads, searches the web and runs `cat` without asking, and its subagents and skills act where
 * no question reaches the runtime. With these rules it keeps only the tools that the gate can judge, and asks for each.
 * Its searches and listings are not among them: they name no path in their question, and reach the folder in which it
 * keeps every agent's conversations.
 * A shell rule without a pattern would give way to its list of commands that it holds to be harmless.
 */
export const geminiPolicy = `[[rule]]
toolName = "run_shell_command"
argsPattern = "command"
decision = "ask_user"
priority = 999

[[rule]]
toolName = ["run_shell_command", "read_file", "write_file", "replace", "web_fetch", "google_web_search", "mcp_*"]
decision = "ask_user"
priority = 998

[[rule]]
toolName = "*"
decision = "deny"
priority = 997
`;
