/** Attached documents, pictures and recordings in the form that a model can take. */
export { MediaConverters } from './media/converters.ts';
export { LocalMediaService } from './media/media-service.ts';
