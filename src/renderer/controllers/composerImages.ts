import type { App } from "../app.ts";
import type { ComposerAttachment } from "../state/stores.ts";

const MOST_IMAGES = 4;
const PREVIEW_SIZE = 96;

function readAsDataUrl(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error ?? new Error("Failed to read image file."));
    reader.readAsDataURL(file);
  });
}

/** A small picture for the chip, so that no page draws a photo at thumb size each time. */
async function makePreview(file: Blob, dataUrl: string): Promise<string> {
  try {
    const { width, height } = await createImageBitmap(file);
    const scale = Math.min(1, PREVIEW_SIZE / Math.min(width, height));
    const size = { resizeWidth: Math.ceil(width * scale), resizeHeight: Math.ceil(height * scale) };
    const small = await createImageBitmap(file, { ...size, resizeQuality: "medium" });
    const canvas = new OffscreenCanvas(small.width, small.height);
    canvas.getContext("bitmaprenderer")!.transferFromImageBitmap(small);
    return await readAsDataUrl(await canvas.convertToBlob());
  } catch {
    // A drawing without a size of its own, or no picture at all: the browser shows what it can.
    return dataUrl;
  }
}

async function readImage(file: File): Promise<ComposerAttachment> {
  const dataUrl = await readAsDataUrl(file);
  const name = file.name || `image-${Date.now()}.png`;
  const previewUrl = await makePreview(file, dataUrl);
  return { id: crypto.randomUUID(), name, mimeType: file.type, size: file.size, dataUrl, previewUrl };
}

/** Puts images into the drafts of the threads that they were given to. */
export function createImages({ log, stores: { drafts } }: App) {
  const reading = new Map<string, Promise<void>>();

  async function add(threadId: string, images: File[]) {
    const free = Math.max(0, MOST_IMAGES - drafts.of(threadId).attachments.length);
    if (free === 0) return log(`Attachment limit reached (${MOST_IMAGES}).`);
    const taken = images.slice(0, free);
    if (taken.length < images.length) log(`Only the first ${taken.length} images were added.`);
    const added: ComposerAttachment[] = [];
    for (const file of taken) {
      await readImage(file).then(
        (image) => added.push(image),
        (error) => log(`Image attach failed (${file.name}): ${error}`),
      );
    }
    drafts.patch(threadId, ({ attachments }) => ({ attachments: [...attachments, ...added] }));
  }

  return {
    /** Resolves when the images given to the thread so far are in its draft; nothing when they all are. */
    reading: (threadId: string) => reading.get(threadId),

    /** One after the other, so that the limit holds for images that come while others are being read. */
    async add(threadId: string, files: Iterable<File>) {
      const images = [...files].filter((file) => file.type.startsWith("image/"));
      if (images.length === 0) return;
      const work = (reading.get(threadId) ?? Promise.resolve()).then(() => add(threadId, images));
      reading.set(threadId, work);
      await work;
      if (reading.get(threadId) === work) reading.delete(threadId);
    },
  };
}
