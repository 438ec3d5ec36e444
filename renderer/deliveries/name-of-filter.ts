/** The agent whose deliveries alone are listed. */
export const nameOfFilter = ({ agentName }: { agentName: string }) => agentName.trim() || 'this agent'
