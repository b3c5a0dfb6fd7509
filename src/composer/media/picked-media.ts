/** Photos that found no room in the outbox: while the box is empty, the send button offers them again. */
export const pickedMedia = { files: [] as readonly File[] }
