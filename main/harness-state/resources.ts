/** Local files and folders, known to everybody else by handles only. */
export {
  HarnessOpaqueResourceRegistry,
  type InputAttachmentFile,
  type PublicAttachment,
} from './resources/registry.ts';
export { HarnessResourceRegistryError } from './resources/registry-error.ts';
