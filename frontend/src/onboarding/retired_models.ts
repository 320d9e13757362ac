import { commands } from "../bindings";

/** Never rejects: what stays on the disk is only in the way. */
export async function deleteRetiredModel(id: string): Promise<void> {
  const failed = (error: unknown) => console.error(`Failed to delete retired model ${id}:`, error);
  try {
    const reply = await commands.deleteRetiredModel(id);
    if (reply.status === "error") failed(reply.error);
  } catch (error) {
    failed(error);
  }
}
