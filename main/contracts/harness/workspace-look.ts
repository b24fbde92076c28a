/**
 * Plain colour and icon constant that satisfies the workspace appearance schemas.
 */
export const NEW_WORKSPACE_LOOK = { color: '#6366F1', icon: 'folder' };
